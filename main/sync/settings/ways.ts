import { isRecord } from '../../../shared/records.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { handedOverRules } from '../../settings/handed-over-rules.ts';
import { accountRefs } from '../../settings/mailbox-scope.ts';
import { comparedMailboxes } from '../shared-rules/rule-scopes.ts';
import { refFor } from './stored-settings.ts';
import { isOnlyIn, sectionOf } from './synced-settings.ts';
import { type Address, addressOf } from './values.ts';

const REFERENCE = /(?<=^|\n)[0-9a-f]{64}(?=\n|$)/;

/** Returns the mailbox that a value belongs to, if any. Only the value of a search or rule tells it. */
export function mailboxOf(address: Address, value?: unknown): string | undefined {
  const { accountId, criteria } = (isRecord(value) ? value : {}) as {
    accountId?: string;
    criteria?: { accountId?: string };
  };
  return REFERENCE.exec(address)?.[0] ?? accountId ?? criteria?.accountId;
}

/**
 * Returns in which way each value travels: in the server copy or in the document shared with the browser. `moving`: its
 * mailbox has just been connected for all devices, so it is only read from the copy, until it is in the document.
 */
export function waysOf(profile: ProfileDocument) {
  const { managedDataKey, userId } = profile.sync ?? {};
  const refs = managedDataKey && userId ? accountRefs(profile) : undefined;
  const inDocument = profile.workspaceSync?.mailboxes ?? [];
  const connected = new Map(
    profile.accounts.flatMap((account) => {
      const id = refs?.get(account.id);
      return id ? [[refFor(account), inDocument.includes(id)] as const] : [];
    }),
  );
  const compared = comparedMailboxes(profile);
  const ruledThere = new Set(profile.accounts.filter(({ id }) => compared.has(id)).map(refFor));
  const served = new Set([...handedOverRules(profile)].map((id) => addressOf(['mailRules', id])));
  const copied = profile.syncedCopy?.agreed?.settings.remote ?? {};

  return (address: Address, value: unknown): 'copy' | 'document' | 'moving' => {
    const mailbox = mailboxOf(address, value);
    // The rules of connected mailboxes are compared with the service. The copy still learns which of its rules are gone.
    const isRuledThere = sectionOf(address) === 'mailRules' && ruledThere.has(mailbox ?? '');
    if (isRuledThere && (served.has(address) || !(address in copied))) return 'document';
    if (isOnlyIn('document', address)) return 'document';
    if (!refs || isOnlyIn('copy', address)) return 'copy';
    if (mailbox === undefined) return 'document';
    const isMoved = connected.get(mailbox);
    return isMoved === undefined ? 'copy' : isMoved ? 'document' : 'moving';
  };
}
