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
  /** Puts the changed entry first. */
  async function change(accountId: string, changes: Partial<ComposePreferences>, isConfigured = false) {
    return mutate((profile) => {
      findChangedAccount(profile, accountId);
      if (isConfigured) {
        profile.configuredComposeAccounts = [
          ...new Set([...(profile.configuredComposeAccounts ?? []), accountId]),
        ];
      }
      return structuredClone(writeEntry(profile, { ...entryOf(profile, accountId), ...changes }));
    });
  }

  return {
    async getComposePreferences(accountId) {
      const profile = await load();
      return structuredClone(entryOf(profile, findAccount(profile, accountId).id));
    },
    async saveComposePreferences(input) {
      return change(input.accountId, validatePreferences(input), true);
    },
    async clearRecipientHistory(accountId) {
      return change(accountId, { recipients: [] });
    },
  } satisfies Partial<OperationTable>;
}

/** Remembers whom the mail server took mail for, newest first, to suggest them next time. */
export function rememberRecipients(
  profile: ProfileDocument,
  accountId: string,
  accepted: readonly string[],
): void {
  const entry = entryOf(profile, accountId);
  const recipients = new Map<string, string>();
  for (const address of [...accepted, ...entry.recipients]) {
    const isAddress = isMailAddress(address) && !/[;,]/.test(address);
    const key = address.toLowerCase();
    if (isAddress && !recipients.has(key)) recipients.set(key, address);
  }
  writeEntry(profile, { ...entry, recipients: [...recipients.values()].slice(0, MAX_RECIPIENTS) });
}

/** Forgets the preferences of removed accounts. */
export function keepAccountPreferences(profile: ProfileDocument): void {
  if (!profile.composePreferences) return;
  const accountIds = new Set(profile.accounts.map(({ id }) => id));
  profile.composePreferences = profile.composePreferences.filter(({ accountId }) =>
    accountIds.has(accountId),
  );
  const configured = profile.configuredComposeAccounts;
  if (configured) profile.configuredComposeAccounts = configured.filter((id) => accountIds.has(id));
}

function entryOf({ composePreferences = [] }: ProfileDocument, accountId: string): ComposePreferences {
  const stored = composePreferences.find((entry) => entry.accountId === accountId);
  return stored ?? { accountId, signature: '', templates: [], recipients: [] };
}

function writeEntry(profile: ProfileDocument, entry: ComposePreferences): ComposePreferences {
  const others = (profile.composePreferences ?? []).filter(({ accountId }) => accountId !== entry.accountId);
  profile.composePreferences = [entry, ...others];
  return entry;
}
