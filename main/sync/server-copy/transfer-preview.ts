import { randomUUID } from 'node:crypto';
import type { MailAccount } from '../../../shared/accounts/account.ts';
import type { TransferPreview } from '../../../shared/sync/operations.ts';
import { UserError } from '../../../shared/user-error.ts';
import { mailOAuthType, withoutAccountGrant } from '../../accounts/mail-account.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import type { SyncSession } from '../session/sync-session.ts';
import { labelOf, sectionOf } from '../settings/synced-settings.ts';
import type { Change } from '../settings/values.ts';
import { addressOf, isSetUpAlike } from './accounts-plan.ts';
import { copiedSettings } from './copied-settings.ts';
import type { OpenedCopy, ServerCopy } from './server-copy.ts';

const PREVIEW_LIFETIME_MS = 10 * 60 * 1000;

export type TransferEntry = {
  previous: MailAccount | undefined;
  account: MailAccount;
  status: 'new' | 'changed' | 'unchanged';
};
export type PulledCopy = ServerCopy & OpenedCopy & { session: SyncSession };
export type PendingTransfer = {
  id: string;
  /** The profile that was compared. */
  profile: ProfileDocument;
  entries: TransferEntry[];
  remote: PulledCopy | undefined;
  incomingSettings: Change[];
};

export const staleTransfer = () =>
  new UserError('Данные изменились или время просмотра истекло. Получите список изменений заново.');

export function createPendingPreview() {
  let generation = 0;
  let pendingTransfer: PendingTransfer | undefined;
  let previewTimer: NodeJS.Timeout | undefined;

  function clear(): number {
    generation += 1;
    pendingTransfer = undefined;
    clearTimeout(previewTimer);
    return generation;
  }
  return {
    clear,
    current: () => pendingTransfer,
    /** Changes whenever a review begins or ends, which makes a sync that has begun before outdated. */
    generation: () => generation,
    keep(transfer: PendingTransfer) {
      pendingTransfer = transfer;
      clearTimeout(previewTimer);
      previewTimer = setTimeout(clear, PREVIEW_LIFETIME_MS).unref();
    },
  };
}

export type PendingPreview = ReturnType<typeof createPendingPreview>;

export function compareWithProfile(
  profile: ProfileDocument,
  accounts: readonly MailAccount[],
  remote: PulledCopy | undefined,
): PendingTransfer {
  const local = new Map(profile.accounts.map((account) => [addressOf(account), account]));
  const entries = accounts.map((incoming): TransferEntry => {
    const previous = local.get(addressOf(incoming));
    const account = withoutAccountGrant(incoming);
    const status = !previous ? 'new' : isSetUpAlike(account, previous) ? 'unchanged' : 'changed';
    return { previous, account, status };
  });
  if (new Set(accounts.map(addressOf)).size < accounts.length) {
    throw new UserError('В хранилище повторяется почтовый адрес. Создайте новую резервную копию.');
  }
  const offered = remote ? reviewedSettings(profile, remote).offered() : [];
  return {
    id: randomUUID(),
    profile,
    entries,
    remote,
    // The accounts are reviewed with their looks.
    incomingSettings: offered.filter(([address]) => sectionOf(address) !== 'mailboxes'),
  };
}

/** While automatic sync is on, changes of this computer alone are still published, and so need no review. */
export const reviewedSettings = (profile: ProfileDocument, remote: PulledCopy) =>
  copiedSettings(profile, remote, profile.sync?.auto && profile.syncedCopy?.agreed?.settings);

export function publicPreview({ id, entries, incomingSettings }: PendingTransfer): TransferPreview {
  const settings = [...new Set(incomingSettings.map(([address]) => labelOf(address)))];
  return {
    id,
    accounts: entries.map(({ account, previous, status }) => {
      const authType = account.oauth && mailOAuthType(account.provider);
      return {
        email: account.email,
        displayName: account.displayName,
        ...(previous && { localDisplayName: previous.displayName }),
        status,
        ...(account.oauth && account.provider === 'outlook' && { microsoft: true as const }),
        ...(authType && { authType }),
      };
    }),
    ...(settings.length > 0 && { settings }),
  };
}
