import type { MailAccount } from '../../../shared/accounts/account.ts';
import { isRecord, type JsonRecord } from '../../../shared/records.ts';
import { chosenLook, type MailboxLook } from '../../accounts/mail-account.ts';
import { sameJson } from '../../kit/input/json-document.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { isHandedOver } from '../../settings/handed-over-rules.ts';
import { accountRefs } from '../../settings/mailbox-scope.ts';
import {
  type Agreement,
  alike,
  type Change,
  type Differences,
  hashOf,
  inSingleValues,
  NOTHING,
  type Terms,
  withSettled,
} from '../settings/compare.ts';
import { type Address, type Names, nameOf, stepsOf, type Values } from '../settings/form.ts';
import { meet } from '../settings/meeting.ts';
import { settingsOf, storeSettings } from '../settings/profile-settings.ts';
import {
  captureSettings,
  namesIn,
  namesInCopy,
  refFor,
  valuesIn,
  withChanges,
} from '../settings/stored-settings.ts';
import { settingOf } from '../settings/synced-settings.ts';
import { hashJson } from './account-auto-sync.ts';

const REFERENCE = /^[0-9a-f]{64}$/;
export const ONLY_COPIED = ['mailboxes', 'mailRules', 'notificationPreferences'];
const ONLY_SHARED = ['mailboxAppearance', 'senderDisplayNames'];

export const sectionOf = (address: Address) => stepsOf(address)[0] ?? '';
export const labelOf = (address: Address) => settingOf(sectionOf(address))?.label ?? '';

/** Returns the mailbox that a value belongs to, if any. */
export function mailboxOf(address: Address, value?: unknown): string | undefined {
  const { accountId, criteria } = (isRecord(value) ? value : {}) as {
    accountId?: string;
    criteria?: { accountId?: string };
  };
  return stepsOf(address).find((step) => REFERENCE.test(step)) ?? accountId ?? criteria?.accountId;
}

/** Says which values travel in the server copy. `moving`: they have left it, but aren't in the document yet. */
function placesOf(profile: ProfileDocument) {
  const { managedDataKey, userId } = profile.sync ?? {};
  const refs = managedDataKey && userId ? accountRefs(profile) : undefined;
  const known = profile.workspaceSync?.accounts ?? {};
  const shared = new Map(
    profile.accounts.flatMap((account) => {
      const id = refs?.get(account.id);
      return id ? [[refFor(account), id in known] as const] : [];
    }),
  );
  const handedOver = new Set(profile.accounts.filter(({ id }) => isHandedOver(profile, id)).map(refFor));
  return (address: Address, value: unknown): 'copy' | 'document' | 'moving' => {
    const section = sectionOf(address);
    const mailbox = mailboxOf(address, value);
    if (ONLY_SHARED.includes(section)) return 'document';
    if (section === 'mailRules' && handedOver.has(mailbox ?? '')) return 'document';
    if (!refs || ONLY_COPIED.includes(section)) return 'copy';
    if (mailbox !== undefined && !shared.has(mailbox)) return 'copy';
    return mailbox === undefined || shared.get(mailbox) ? 'document' : 'moving';
  };
}

type Copy = {
  /** The mailboxes that both sides have, and those whose look in the copy is known. */
  both: readonly MailAccount[];
  readable: readonly MailAccount[];
  copied: JsonRecord | undefined;
  agreed: Agreement | undefined;
};

/** The settings that travel in the server copy. */
export function copiedSettings(
  profile: ProfileDocument,
  { both, readable, copied = {}, agreed = NOTHING }: Copy,
) {
  const refs = new Set(both.map(refFor));
  const placeOf = placesOf(profile);
  const isBoth = (account: MailAccount) => refs.has(refFor(account));
  const names = { here: namesIn(profile, isBoth), there: namesInCopy(both) };
  const isCopied = (address: Address, value?: unknown) => {
    const mailbox = mailboxOf(address, value);
    return placeOf(address, value) !== 'document' && (mailbox === undefined || refs.has(mailbox));
  };
  const looks = both.map((account) => [
    refFor(account),
    readable.includes(account) ? chosenLook(account) : null,
  ]);
  const here = settingsOf(profile);
  const there = { ...copied, mailboxes: Object.fromEntries(looks) };
  const known = inSingleValues(withSections(agreed, captureSettings(profile), copied, names.there));
  const sides = [
    { settings: here, names: names.here },
    { settings: there, names: names.there },
  ] as const;
  const meeting = meet(...sides, known, isCopied);
  const { own, theirs } = meeting;
  const [ours, stored] = sides.map((side) => valuesIn(side.settings, side.names)) as [Values, Values];
  const isMoving = (address: Address) =>
    placeOf(address, own.get(address) ?? theirs.get(address)) === 'moving';
  const find = (terms: Terms) => {
    const met = (hashes: Agreement['local']) =>
      Object.fromEntries(
        Object.entries(hashes).filter(([address]) =>
          isCopied(address, own.get(address) ?? theirs.get(address)),
        ),
      );
    const elsewhere = profile.workspaceSync?.agreed?.local ?? {};
    return meeting.compare({ local: met(known.local), remote: met(known.remote) }, { ...terms, elsewhere });
  };
  const withoutLooks = (changes: readonly Change[]) =>
    changes.filter(([address]) => sectionOf(address) !== 'mailboxes');

  return {
    plan(terms: Terms): Differences & { isPulled: boolean } {
      const found = find(terms);
      // A group or signature can be the document's, and what names it the copy's.
      const pull = found.pull.filter(
        ([address, value]) => !isMissing(namedBy(address, value), found.pull, ours),
      );
      const push = found.push.filter(([address]) => !isMoving(address));
      const missing = push.flatMap(([address, value]): Change[] => {
        const entry = namedBy(address, value);
        return entry && isMissing(entry, push, stored)
          ? ['name', 'blocks'].flatMap((field): Change[] => {
              const at = nameOf([entry, field]);
              return ours.has(at) ? [[at, ours.get(at)]] : [];
            })
          : [];
      });
      const after = meeting.after(here, names.here, { pull: withoutLooks(pull) });
      return {
        pull,
        push: [...missing, ...push],
        open: found.open.filter((address) => !isMoving(address)),
        isPulled: !sameJson(after, here),
      };
    },
    pushed: (push: readonly Change[]) => withChanges(copied, withoutLooks(push), names.there),
    store(target: ProfileDocument, pull: readonly Change[]): void {
      const before = settingsOf(target);
      storeSettings(
        target,
        before,
        meeting.after(before, namesIn(target, isBoth), { pull: withoutLooks(pull) }),
      );
    },
    look(side: 'here' | 'there', changes: readonly Change[], account: MailAccount): MailboxLook {
      const looks = changes.filter(([address]) => sectionOf(address) === 'mailboxes');
      const after = withChanges(side === 'here' ? here : there, looks, names[side]);
      const id = names[side].stored.get(refFor(account)) ?? '';
      return (after.mailboxes as Record<string, MailboxLook>)[id] ?? chosenLook(account);
    },
    /** After the user has reviewed the differences, they count as settled. */
    reviewed: (): Agreement => withSettled(known, own, theirs, find({}).open),
    agreed(): Agreement {
      const next = meeting.agreed(known, meeting);
      // The copy keeps old values of what the document carries. If they count again one day, ours are newer.
      for (const [address, value] of stored) {
        const hash = hashOf(value);
        if (isCopied(address, value) || !ours.has(address) || hash === undefined) continue;
        if (next.remote[address] !== undefined) continue;
        next.local[address] = '';
        next.remote[address] = hash;
      }
      return next;
    },
  };
}

/** The first versions stored one hash for each section. A section that is still the same counts as agreed. */
function withSections(agreed: Agreement, ours: JsonRecord, copied: JsonRecord, names: Names): Agreement {
  const isOld = Object.keys({ ...agreed.local, ...agreed.remote }).some((name) => settingOf(name));
  if (!isOld) return agreed;
  const unchanged = (settings: JsonRecord, known: Agreement['local']) =>
    Object.fromEntries(
      Object.entries(settings).filter(([name, section]) => hashJson(section) === known[name]),
    );
  const [here, there] = [unchanged(ours, agreed.local), unchanged(copied, agreed.remote)];
  return {
    local: alike(valuesIn({ ...there, ...here }, names)).local,
    remote: alike(valuesIn({ ...here, ...there }, names)).remote,
  };
}

/** Returns the group or signature without which a value means nothing. */
function namedBy(address: Address, value: unknown): Address | undefined {
  const [section, part = '', id = '', field] = stepsOf(address);
  if (section === 'accountGroups' && id === 'accountIds' && value) return nameOf([section, part]);
  const isChoice = section === 'mailSignatures' && (part === 'groups' || field === 'templateId');
  return isChoice && typeof value === 'string' ? nameOf([section, 'templates', value]) : undefined;
}
const isMissing = (entry: Address | undefined, changes: readonly Change[], side: Values) =>
  entry !== undefined &&
  !side.has(nameOf([entry, 'name'])) &&
  !changes.some(([address]) => address === nameOf([entry, 'name']));
