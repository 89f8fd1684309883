import type { OperationTable } from '../../../shared/bridge/operations.ts';
import type { ComposePreferences } from '../../../shared/compose/compose-preferences.ts';
import { isMailAddress } from '../../../shared/mail/mail-address.ts';
import { findAccount, findChangedAccount } from '../../accounts/stored-account.ts';
import type { ProfileDocument, ProfileStore } from '../../profile/profile-document.ts';
import { validatePreferences } from '../../settings/valid-compose-preferences.ts';

declare module '../../profile/profile-document.ts' {
  interface ProfileDocument {
    composePreferences?: ComposePreferences[];
    configuredComposeAccounts?: string[];
  }
}

const MAX_RECIPIENTS = 100;

export function createComposePreferences({ load, mutate }: ProfileStore) {
  return {
    async getComposePreferences(accountId) {
      const profile = await load();
      return entryOf(profile, findAccount(profile, accountId).id);
    },
    async saveComposePreferences(input) {
      const { accountId } = input;
      const changes = validatePreferences(input);
      return mutate((profile) => {
        const configured = new Set(profile.configuredComposeAccounts).add(accountId);
        profile.configuredComposeAccounts = [...configured];
        return changeEntry(profile, accountId, changes);
      });
    },
    async clearRecipientHistory(accountId) {
      return mutate((profile) => changeEntry(profile, accountId, { recipients: [] }));
    },
  } satisfies Partial<OperationTable>;
}

/** Remembers the recipients that the mail server has accepted, newest first, for later suggestions. */
export function rememberRecipients(
  profile: ProfileDocument,
  accountId: string,
  accepted: readonly string[],
): void {
  const recipients = new Map<string, string>();
  for (const address of [...accepted, ...entryOf(profile, accountId).recipients]) {
    const isAddress = isMailAddress(address) && !/[;,]/.test(address);
    const key = address.toLowerCase();
    if (isAddress && !recipients.has(key)) recipients.set(key, address);
  }
  changeEntry(profile, accountId, { recipients: [...recipients.values()].slice(0, MAX_RECIPIENTS) });
}

/** Does the same in the background. On a full disk only the suggestions lack the recipients. */
export async function noteRecipients(
  mutate: ProfileStore['mutate'],
  accountId: string,
  accepted: readonly string[],
): Promise<void> {
  if (accepted.length === 0) return;
  await mutate((profile) => rememberRecipients(profile, accountId, accepted)).catch(() => {});
}

export function keepAccountPreferences(profile: ProfileDocument): void {
  if (!profile.composePreferences) return;
  const isThere = (accountId: string) => profile.accounts.some(({ id }) => id === accountId);
  profile.composePreferences = profile.composePreferences.filter(({ accountId }) => isThere(accountId));
  const configured = profile.configuredComposeAccounts;
  if (configured) profile.configuredComposeAccounts = configured.filter(isThere);
}

function entryOf({ composePreferences = [] }: ProfileDocument, accountId: string): ComposePreferences {
  const stored = composePreferences.find((entry) => entry.accountId === accountId);
  return stored ?? { accountId, signature: '', templates: [], recipients: [] };
}

function changeEntry(
  profile: ProfileDocument,
  accountId: string,
  changes: Partial<ComposePreferences>,
): ComposePreferences {
  findChangedAccount(profile, accountId);
  const entry = { ...entryOf(profile, accountId), ...changes };
  const others = (profile.composePreferences ?? []).filter((other) => other.accountId !== accountId);
  profile.composePreferences = [entry, ...others];
  return entry;
}
