import type { AccountGroup } from '../../../shared/accounts/account-group.ts';
import type { SignatureSettings } from '../../../shared/compose/signature.ts';
import { groupsWithAncestors } from './account-groups.ts';
import { idOf } from './synced-setting.ts';
import type { SyncSettings } from './synced-settings.ts';

type IsWanted = (mailbox: string | undefined) => boolean;

/** The share that some mailboxes have in a setting. */
export type Part<Value> = {
  of(value: Value, isWanted: IsWanted): Value;
  /** The value with another share for them. */
  into(value: Value, part: Value, isWanted: IsWanted): Value;
  /** What of a share is theirs alone. The rest only comes along for a computer that lacks it. */
  proper?(part: Value): object;
};

function ofList<Entry>(mailboxOf: (entry: Entry) => string | undefined): Part<Entry[]> {
  return {
    of: (list, isWanted) => list.filter((entry) => isWanted(mailboxOf(entry))),
    into: (list, part, isWanted) => [...list.filter((entry) => !isWanted(mailboxOf(entry))), ...part],
  };
}

function ofRecord<Entry>(): Part<Record<string, Entry>> {
  const pick = (record: Record<string, Entry>, isPicked: IsWanted) =>
    Object.fromEntries(Object.entries(record).filter(([mailbox]) => isPicked(mailbox)));
  return {
    of: pick,
    into: (record, part, isWanted) => ({ ...pick(record, (mailbox) => !isWanted(mailbox)), ...part }),
  };
}

const accountGroups: Part<AccountGroup[]> = {
  of(groups, isWanted) {
    const held = groupsWithAncestors(groups, ({ accountIds }) => accountIds.some(isWanted));
    return groups
      .filter(({ id }) => held.has(id))
      .map((group) => ({ ...group, accountIds: group.accountIds.filter(isWanted) }));
  },
  into(groups, part, isWanted) {
    const shares = new Map(part.map((group) => [group.id, group.accountIds]));
    const added = part.filter(({ id }) => !groups.some((group) => group.id === id));
    return [
      ...groups.map((group) => {
        const others = group.accountIds.filter((mailbox) => !isWanted(mailbox));
        return { ...group, accountIds: [...others, ...(shares.get(group.id) ?? [])] };
      }),
      ...added,
    ];
  },
  proper: (groups) =>
    Object.fromEntries(
      groups.flatMap(({ id, accountIds }) => (accountIds.length > 0 ? [[id, accountIds.toSorted()]] : [])),
    ),
};

const accountSignatures = ofRecord<SignatureSettings['accounts'][string]>();
const mailSignatures: Part<SignatureSettings> = {
  of({ templates, accounts }, isWanted) {
    const own = accountSignatures.of(accounts, isWanted);
    const chosen = new Set(Object.values(own).map(({ templateId }) => templateId));
    return { templates: templates.filter(({ id }) => chosen.has(id)), accounts: own, groups: {} };
  },
  into({ templates, accounts, groups }, part, isWanted) {
    const known = new Set(templates.map(idOf));
    return {
      templates: [...templates, ...part.templates.filter(({ id }) => !known.has(id))],
      accounts: accountSignatures.into(accounts, part.accounts, isWanted),
      groups,
    };
  },
  proper: ({ accounts }) => accounts,
};

/**
 * The document that the browser shares knows only the mailboxes that are connected for all devices. What these settings
 * hold for the others travels in the server copy.
 */
export const unsharedParts = {
  accountGroups,
  externalImagePreferences: ofRecord(),
  folderAppearances: ofRecord(),
  savedSearches: ofList(({ criteria }) => criteria.accountId),
  composePreferences: ofList(({ accountId }) => accountId),
  mailSignatures,
  railFavoriteAccounts: ofList((mailbox) => mailbox),
} satisfies { [Name in keyof SyncSettings]: Part<NonNullable<SyncSettings[Name]>> };
