import type { MailAccount } from '../../../shared/accounts/account.ts';
import type { JsonRecord } from '../../../shared/records.ts';
import { chosenLook, type MailboxLook } from '../../accounts/mail-account.ts';
import { sameJson } from '../../kit/input/json-document.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { type Agreement, NOTHING } from '../settings/agreement.ts';
import type { Differences, Terms } from '../settings/compare.ts';
import { type Both, meet } from '../settings/meeting.ts';
import { refFor, settingsOf, storeSettings, withChanges } from '../settings/stored-settings.ts';
import { sectionOf } from '../settings/synced-settings.ts';
import { type Address, addressOf, type Change, stepsOf } from '../settings/values.ts';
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
  const wayOf = waysOf(profile);
  const isCopied = (address: Address, value?: unknown) => {
    const mailbox = mailboxOf(address, value);
    return wayOf(address, value) !== 'document' && (mailbox === undefined || refs.has(mailbox));
  };
  const here = settingsOf(profile);
  const there = { ...copied, mailboxes: looksOf(both, readable) };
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
  const after = (settings: JsonRecord, pull: readonly Change[]) =>
    meeting.after(settings, withoutLooks(pull));

  return {
    plan(terms: Terms): Differences & { isPulled: boolean } {
      const found = compare(terms);
      const push = found.push.filter(([address]) => !isMoving(address));
      return {
        ...found,
        push: withNamed(push, stored),
        open: found.open.filter((address) => !isMoving(address)),
        isPulled: !sameJson(after(here, found.pull), here),
      };
    },
    pushed: (push: readonly Change[]) => withChanges(copied, withoutLooks(push)),
    store(target: ProfileDocument, pull: readonly Change[]): void {
      const settings = settingsOf(target);
      storeSettings(target, settings, after(settings, pull));
    },
    look(place: 'here' | 'there', changes: readonly Change[], account: MailAccount): MailboxLook {
      const looks = changes.filter(([address]) => sectionOf(address) === 'mailboxes');
      const { mailboxes } = withChanges(place === 'here' ? here : there, looks) as {
        mailboxes: Record<string, MailboxLook>;
      };
      return mailboxes[refFor(account)] ?? chosenLook(account);
    },
    /** After the user has reviewed the differences, they count as settled. */
    reviewed: (): Agreement => meeting.agreed(known, { own: meeting.before, theirs }, compare({}).open),
    agreed: (): Agreement => meeting.agreed(known, { own: meeting.before, theirs }),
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

/** A group or signature can be the document's, and what names it the copy's. The copy is given both, as it may be read first. */
function withNamed(push: readonly Change[], { own, theirs }: Both): Change[] {
  const isThere = (address: Address) => theirs.has(address) || push.some(([added]) => added === address);
  const named = push.flatMap(([address, value]) => {
    const [section = '', entry = '', part = '', field] = stepsOf(address);
    const isChoice = section === 'mailSignatures' && (entry === 'groups' || field === 'templateId');
    if (value && section === 'accountGroups' && part === 'accountIds') return [[section, entry]];
    return isChoice && typeof value === 'string' ? [[section, 'templates', value]] : [];
  });
  const fields = named.flatMap((entry) =>
    isThere(addressOf([...entry, 'name']))
      ? []
      : ['name', 'blocks'].map((field) => addressOf([...entry, field])),
  );
  const missing = [...new Set(fields)].filter((address) => own.has(address));
  return [...missing.map((address): Change => [address, own.get(address)]), ...push];
}
