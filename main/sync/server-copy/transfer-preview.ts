import { randomUUID } from 'node:crypto';
import type { MailAccount } from '../../../shared/accounts/account.ts';
import type { TransferPreview } from '../../../shared/sync/operations.ts';
import { UserError } from '../../../shared/user-error.ts';
import { mailOAuthType, withoutAccountGrant } from '../../accounts/mail-account.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import type { SyncSession } from '../session/sync-session.ts';
import { labelsOf } from '../settings/synced-settings.ts';
import type { Change } from '../settings/values.ts';
import { emailOf, isSetUpAlike } from './accounts-plan.ts';
import { copiedSettings } from './copied-settings.ts';
import type { OpenedCopy, ServerCopy } from './server-copy.ts';

const PREVIEW_LIFETIME_MS = 10 * 60 * 1000;

export type PulledCopy = ServerCopy & OpenedCopy & { session: SyncSession };
export type PendingTransfer = {
  /** What the user sees. */
  shown: TransferPreview;
  /** The profile that was compared. */
  profile: ProfileDocument;
  accounts: MailAccount[];
  remote: PulledCopy | undefined;
  settings: Change[];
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
  const local = new Map(profile.accounts.map((account) => [emailOf(account), account]));
  if (new Set(accounts.map(emailOf)).size < accounts.length) {
    throw new UserError('В хранилище повторяется почтовый адрес. Создайте новую резервную копию.');
  }
  const settings = remote ? reviewedSettings(profile, remote).offered() : [];
  const labels = labelsOf(settings.map(([address]) => address));
  const shown = {
    id: randomUUID(),
    accounts: accounts.map((account) => shownAccount(account, local.get(emailOf(account)))),
    ...(labels.length > 0 && { settings: labels }),
  };
  return { shown, profile, accounts: accounts.map(withoutAccountGrant), remote, settings };
}

function shownAccount(
  account: MailAccount,
  previous: MailAccount | undefined,
): TransferPreview['accounts'][number] {
  const { email, displayName, provider, oauth } = account;
  const authType = oauth && mailOAuthType(provider);
  return {
    email,
    displayName,
    ...(previous && { localDisplayName: previous.displayName }),
    status: !previous ? 'new' : isSetUpAlike(account, previous) ? 'unchanged' : 'changed',
    ...(oauth && provider === 'outlook' && { microsoft: true }),
    ...(authType && { authType }),
  };
}

/** While automatic sync is on, changes of this computer alone are still published, and so need no review. */
export const reviewedSettings = (profile: ProfileDocument, remote: PulledCopy) =>
  copiedSettings(profile, remote, profile.sync?.auto && profile.syncedCopy?.agreed?.settings);
