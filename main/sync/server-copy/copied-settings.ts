import type { MailAccount } from '../../../shared/accounts/account.ts';
import type { JsonRecord } from '../../../shared/records.ts';
import { chosenLook, type MailboxLook } from '../../accounts/mail-account.ts';
import { sameJson } from '../../kit/input/json-document.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { type Agreement, hashOf, NOTHING, withSettled } from '../settings/agreement.ts';
import type { Differences, Terms } from '../settings/compare.ts';
import { type Both, meet } from '../settings/meeting.ts';
import {
  namesIn,
  namesInCopy,
  refFor,
  type Side,
  settingsOf,
  storeSettings,
  withChanges,
} from '../settings/stored-settings.ts';
import { sectionOf } from '../settings/synced-settings.ts';
import { type Address, addressOf, type Change, stepsOf, type Values } from '../settings/values.ts';
import { mailboxOf, waysOf } from '../settings/ways.ts';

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
  { both, readable, copied = {}, agreed: known = NOTHING }: Copy,
) {
  const refs = new Set(both.map(refFor));
  const isBoth = (account: MailAccount) => refs.has(refFor(account));
  const wayOf = waysOf(profile);
  const isCopied = (address: Address, value?: unknown) => {
    const mailbox = mailboxOf(address, value);
    return wayOf(address, value) !== 'document' && (mailbox === undefined || refs.has(mailbox));
  };
  const here: Side = { settings: settingsOf(profile), names: namesIn(profile, isBoth) };
  const there: Side = {
    settings: { ...copied, mailboxes: looksOf(both, readable) },
    names: namesInCopy(both),
  };
  const meeting = meet(here, there, known, isCopied);
  const { own, theirs, stored } = meeting;
  const valueAt = (address: Address) => own.get(address) ?? theirs.get(address);
  const isMoving = (address: Address) => wayOf(address, valueAt(address)) === 'moving';

  const compare = (terms: Terms) => {
    const met = (hashes: Agreement['local']) =>
      Object.fromEntries(Object.entries(hashes).filter(([address]) => isCopied(address, valueAt(address))));
    const elsewhere = profile.workspaceSync?.agreed?.local ?? {};
    return meeting.compare({ local: met(known.local), remote: met(known.remote) }, { ...terms, elsewhere });
  };
  const after = ({ settings, names }: Side, pull: readonly Change[]) =>
    meeting.after(settings, names, withoutLooks(pull));

  return {
    plan(terms: Terms): Differences & { isPulled: boolean } {
      const found = compare(terms);
      const pull = withoutDangling(found.pull, stored.own);
      const push = found.push.filter(([address]) => !isMoving(address));
      return {
        pull,
        push: withNamed(push, stored.own, stored.theirs),
        open: found.open.filter((address) => !isMoving(address)),
        isPulled: !sameJson(after(here, pull), here.settings),
      };
    },
    pushed: (push: readonly Change[]) => withChanges({ ...there, settings: copied }, withoutLooks(push)),
    store(target: ProfileDocument, pull: readonly Change[]): void {
      const settings = settingsOf(target);
      storeSettings(target, settings, after({ settings, names: namesIn(target, isBoth) }, pull));
    },
    look(place: 'here' | 'there', changes: readonly Change[], account: MailAccount): MailboxLook {
      const side = place === 'here' ? here : there;
      const looks = changes.filter(([address]) => sectionOf(address) === 'mailboxes');
      const { mailboxes } = withChanges(side, looks) as { mailboxes: Record<string, MailboxLook> };
      return mailboxes[side.names.stored.get(refFor(account)) ?? ''] ?? chosenLook(account);
    },
    /** After the user has reviewed the differences, they count as settled. */
    reviewed: (): Agreement => withSettled(known, own, theirs, compare({}).open),
    agreed: (): Agreement =>
      withOutdated(meeting.agreed(known, { own: meeting.before, theirs }), stored, isCopied),
  };
}

/** The looks of the mailboxes in the copy. `null` can't be read. */
const looksOf = (both: readonly MailAccount[], readable: readonly MailAccount[]) =>
  Object.fromEntries(
    both.map((account) => [refFor(account), readable.includes(account) ? chosenLook(account) : null]),
  );

/** The accounts themselves are stored with their looks, in the profile and in the copy. */
const withoutLooks = (changes: readonly Change[]) =>
  changes.filter(([address]) => sectionOf(address) !== 'mailboxes');

/** The copy keeps old values of what the document carries. If they count again one day, ours are newer. */
function withOutdated(
  { local, remote }: Agreement,
  { own: ours, theirs: copied }: Both,
  isCopied: (address: Address, value: unknown) => boolean,
): Agreement {
  const outdated = [...copied].flatMap(([address, value]): [Address, string][] => {
    const hash = hashOf(value);
    const isOutdated = ours.has(address) && remote[address] === undefined && !isCopied(address, value);
    return hash !== undefined && isOutdated ? [[address, hash]] : [];
  });
  return {
    local: { ...local, ...Object.fromEntries(outdated.map(([address]) => [address, ''])) },
    remote: { ...remote, ...Object.fromEntries(outdated) },
  };
}

/** Returns the group or signature without which a value means nothing. */
function namedBy([address, value]: Change): Address | undefined {
  const [section, part = '', id = '', field] = stepsOf(address);
  if (section === 'accountGroups' && id === 'accountIds' && value) return addressOf([section, part]);
  const isChoice = section === 'mailSignatures' && (part === 'groups' || field === 'templateId');
  return isChoice && typeof value === 'string' ? addressOf([section, 'templates', value]) : undefined;
}

/** Returns the group or signature that a change names and the other side lacks. */
function missingFor(changes: readonly Change[], side: Values) {
  const added = new Set(changes.map(([address]) => address));
  return (change: Change): Address | undefined => {
    const named = namedBy(change);
    const name = addressOf([named ?? '', 'name']);
    return named === undefined || side.has(name) || added.has(name) ? undefined : named;
  };
}

/** Groups and signatures can be the document's, and what names them the copy's. Then this waits for the document. */
function withoutDangling(pull: readonly Change[], ours: Values): Change[] {
  const missing = missingFor(pull, ours);
  return pull.filter((change) => missing(change) === undefined);
}

/** The copy is given the groups and signatures, too, for computers that read nothing else. */
function withNamed(push: readonly Change[], ours: Values, copied: Values): Change[] {
  const missing = missingFor(push, copied);
  const fields = push.flatMap((change) => {
    const entry = missing(change);
    return entry ? ['name', 'blocks'].map((field) => addressOf([entry, field])) : [];
  });
  const named = [...new Set(fields)].filter((address) => ours.has(address));
  return [...named.map((address): Change => [address, ours.get(address)]), ...push];
}
