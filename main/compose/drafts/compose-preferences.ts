import type { OperationTable } from '../../../shared/bridge/operations.ts';
import {
  type ComposePreferences,
  type ComposeTemplate,
  MAX_PLAIN_SIGNATURE_LENGTH,
  MAX_TEMPLATES,
  TEMPLATE_LENGTHS,
} from '../../../shared/compose/compose-preferences.ts';
import { isMailAddress } from '../../../shared/mail/mail-address.ts';
import { isRecord } from '../../../shared/records.ts';
import { UserError } from '../../../shared/user-error.ts';
import { findAccount, findChangedAccount } from '../../accounts/stored-account.ts';
import { inputText } from '../../kit/input-text.ts';
import type { ProfileDocument, ProfileStore } from '../../profile/profile-document.ts';

const MAX_TEMPLATES_BYTES = 64 * 1024;
const MAX_RECIPIENTS = 100;

type Preferences = Pick<ComposePreferences, 'signature' | 'templates'>;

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
  } satisfies OperationTable;
}

/** The settings of one account as they may be stored, whoever sends them. */
export function validatePreferences(input: { signature?: unknown; templates?: unknown }): Preferences {
  const signature = inputText(input.signature, 'подпись', MAX_PLAIN_SIGNATURE_LENGTH).trim();
  if (!Array.isArray(input.templates) || input.templates.length > MAX_TEMPLATES) {
    throw new UserError('Можно сохранить не более 20 шаблонов для одного аккаунта.');
  }
  const ids = new Set<string>();
  const templates = input.templates.map((value: unknown): ComposeTemplate => {
    const source = isRecord(value) ? value : {};
    const template = {
      id: inputText(source.id, 'идентификатор шаблона', 100),
      name: inputText(source.name, 'название шаблона', TEMPLATE_LENGTHS.name).trim(),
      subject: inputText(source.subject, 'тема шаблона', TEMPLATE_LENGTHS.subject).trim(),
      text: inputText(source.text, 'текст шаблона', TEMPLATE_LENGTHS.text),
    };
    if (!template.id || !template.name || ids.has(template.id) || /[\r\n]/.test(template.subject)) {
      throw new UserError('Проверьте название и тему шаблона.');
    }
    ids.add(template.id);
    return template;
  });
  if (Buffer.byteLength(JSON.stringify(templates)) > MAX_TEMPLATES_BYTES) {
    throw new UserError('Сократите общий объём шаблонов аккаунта до 64 КБ.');
  }
  return { signature, templates };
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
