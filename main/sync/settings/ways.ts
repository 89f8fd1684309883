import type { ProfileDocument } from '../../profile/profile-document.ts';
import { accountRefs } from '../../settings/mailbox-scope.ts';
import { refFor } from './stored-settings.ts';
import { ALL_SETTINGS, sectionOf, settingAt } from './synced-settings.ts';
import type { Address } from './values.ts';

const REFERENCE = /(?<=^|\n)[0-9a-f]{64}(?=\n|$)/;

/** Returns the mailbox that a value belongs to, if any. Only the value of a search or rule tells it. */
export function mailboxOf(address: Address, value?: unknown): string | undefined {
  const { accountId, criteria } = (value ?? {}) as { accountId?: string; criteria?: { accountId?: string } };
  return REFERENCE.exec(address)?.[0] ?? accountId ?? criteria?.accountId;
}

/** Returns the mailboxes connected for all devices: the name that every computer uses, and the id of the connection. */
export function connectionsOf(profile: ProfileDocument, includeDisconnected = false): Map<string, string> {
  const ids = accountRefs(profile, includeDisconnected);
  const connected = profile.accounts.filter(({ id }) => ids.has(id));
  return new Map(connected.map((account) => [refFor(account), ids.get(account.id) ?? '']));
}

/** Returns a function that says whether a value travels in the document shared with the browser. */
export const travelsInDocument =
  (connections: ReadonlyMap<string, string>) => (address: Address, value?: unknown) => {
    const mailbox = mailboxOf(address, value);
    return settingAt(address)?.only !== 'copy' && (mailbox === undefined || connections.has(mailbox));
  };

/**
 * Returns a function that says whether a value travels in a server copy with these mailboxes. `moving`: its mailbox has just been
 * connected for all devices, so it is only read from the copy, until it is in the document.
 */
export function travelsInCopy(profile: ProfileDocument, copied: ReadonlySet<string>) {
  const { managedDataKey, userId } = profile.sync ?? {};
  const hasDocument = managedDataKey && userId;
  const connections = connectionsOf(profile);
  const isShared = travelsInDocument(connections);
  const inDocument = profile.workspaceSync?.mailboxes ?? [];
  const ids = new Map(profile.accounts.map((account) => [refFor(account), account.id]));
  const elsewhere = new Map(ALL_SETTINGS.map((one) => [one.name, one.syncedElsewhere?.(profile)]));

  return (address: Address, value?: unknown): boolean | 'moving' => {
    const mailbox = mailboxOf(address, value);
    if (mailbox !== undefined && !copied.has(mailbox)) return false;
    if (settingAt(address)?.only === 'document') return false;
    if (elsewhere.get(sectionOf(address))?.(address, ids.get(mailbox ?? '') ?? '')) return false;
    if (!hasDocument || !isShared(address, value)) return true;
    return mailbox !== undefined && !inDocument.includes(connections.get(mailbox) ?? '') && 'moving';
  };
}
