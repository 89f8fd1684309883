import { randomUUID } from 'node:crypto';
import type { MailAccount } from '../../../shared/accounts/account.ts';
import type { JsonRecord } from '../../../shared/records.ts';
import type { TransferPreview } from '../../../shared/sync/operations.ts';
import { UserError } from '../../../shared/user-error.ts';
import { mailOAuthType, withoutAccountGrant } from '../../accounts/mail-account.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import type { SyncSession } from '../session/sync-session.ts';
import { settingsOf } from '../settings/stored-settings.ts';
import { labelOf, sectionOf } from '../settings/synced-settings.ts';
import type { Change } from '../settings/values.ts';
import { isSetUpAlike } from './account-auto-sync.ts';
import { copiedSettings } from './copied-settings.ts';
import type { ServerCopy } from './server-copy.ts';

const PREVIEW_LIFETIME_MS = 10 * 60 * 1000;

export type TransferEntry = {
  /** The lower-case address, by which accounts are matched. */
  key: string;
  previous: MailAccount | undefined;
  account: MailAccount;
  status: 'new' | 'changed' | 'unchanged';
};
export type PulledCopy = ServerCopy & { settings: JsonRecord | undefined; session: SyncSession };
export type PendingTransfer = {
  id: string;
  entries: TransferEntry[];
  remote: PulledCopy | undefined;
  localSettings: JsonRecord | undefined;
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
  const local = new Map(profile.accounts.map((account) => [account.email.toLowerCase(), account]));
  const entries = accounts.map((incoming): TransferEntry => {
    const key = incoming.email.toLowerCase();
    const known = local.get(key);
    const previous = known && withoutAccountGrant(known);
    const account = withoutAccountGrant(incoming);
    const status = !previous ? 'new' : isSetUpAlike(account, previous) ? 'unchanged' : 'changed';
    return { key, previous, account, status };
  });
  if (new Set(entries.map(({ key }) => key)).size < entries.length) {
    throw new UserError('В хранилище повторяется почтовый адрес. Создайте новую резервную копию.');
  }
  return { id: randomUUID(), entries, remote, ...compareSettings(profile, remote?.settings, accounts) };
}

export const reviewedSettings = (
  profile: ProfileDocument,
  accounts: readonly MailAccount[],
  copied: JsonRecord,
) =>
  copiedSettings(profile, {
    both: accounts,
    readable: accounts,
    copied,
    agreed: profile.sync?.auto?.settingsBase,
  });

/** With automatic sync, only conflicts need a review. */
function compareSettings(
  profile: ProfileDocument,
  copied: JsonRecord | undefined,
  accounts: readonly MailAccount[],
) {
  if (!copied) return { localSettings: undefined, incomingSettings: [] };
  const travelling = reviewedSettings(profile, accounts, copied);
  const pull = (takesCopy: boolean) =>
    travelling.plan({ chosen: takesCopy ? 'theirs' : undefined, keepsUnchanged: true }).pull;
  const unasked = new Set((profile.sync?.auto ? pull(false) : []).map((change) => JSON.stringify(change)));
  const incoming = pull(true).filter(
    (change) => !unasked.has(JSON.stringify(change)) && sectionOf(change[0]) !== 'mailboxes',
  );
  return { localSettings: settingsOf(profile), incomingSettings: incoming };
}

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
