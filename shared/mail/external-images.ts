import { isRecord } from '../records.ts';
import { UserError } from '../user-error.ts';

/** The policy for loading pictures from the network in an account's messages. */
export type ExternalImagePreferences = {
  mode: 'block' | 'trusted' | 'allow';
  senders: string[];
  domains: string[];
};

/** The error when another device has changed the policy. The page offers to load the new one. */
export const IMAGE_POLICY_CHANGED =
  'Настройки картинок изменились на другом устройстве. Загрузите сохранённую версию.';

const MAX_TRUSTED_ENTRIES = 40;

/** Returns the domain in lower-case ASCII; undefined if it is not a full domain name. */
export function exactDomain(value: unknown): string | undefined {
  if (typeof value !== 'string' || value.length > 253) return undefined;
  const typed = value.trim();
  if (/[\s\u0000-\u001f\u007f/\\?#@:%]/.test(typed)) return undefined;
  const domain = URL.parse(`https://${typed}`)?.hostname ?? '';
  const isAddress = /^[\d.]+$/.test(domain);
  const isName = /^(?:[a-z\d](?:[a-z\d-]{0,61}[a-z\d])?\.)+[a-z\d](?:[a-z\d-]{0,61}[a-z\d])?$/.test(domain);
  return isName && !isAddress && domain.length <= 253 ? domain : undefined;
}

/** Returns a bare sender address in normal form; undefined for any other text. */
export function exactSender(value: unknown): { address: string; domain: string } | undefined {
  if (typeof value !== 'string' || value.length > 320) return undefined;
  const typed = value.trim();
  const at = typed.lastIndexOf('@');
  const local = typed.slice(0, Math.max(at, 0)).toLowerCase();
  const domain = exactDomain(typed.slice(at + 1));
  if (!local || !domain || /[\s\u0000-\u001f\u007f<>()@,;:"\\]/.test(local)) return undefined;
  return { address: `${local}@${domain}`, domain };
}

/** Reads a policy. A damaged one blocks pictures, or throws if `strict` is set. */
export function normalizeExternalImagePreferences(input: unknown, strict = false): ExternalImagePreferences {
  if (isRecord(input) && (input.mode === 'block' || input.mode === 'allow' || input.mode === 'trusted')) {
    const senders = readEntries(input.senders, (entry) => exactSender(entry)?.address);
    const domains = readEntries(input.domains, exactDomain);
    if (senders && domains) return { mode: input.mode, senders, domains };
  }
  if (strict) throw new UserError('Укажите режим картинок и точные адреса или домены отправителей.');
  return { mode: 'block', senders: [], domains: [] };
}

/** Returns the accounts' own policies, by account id. */
export function externalImagePreferencesForAccounts(profile: {
  accounts: readonly { id: string }[];
  externalImagePreferences?: unknown;
}): Record<string, ExternalImagePreferences> {
  const stored = isRecord(profile.externalImagePreferences) ? profile.externalImagePreferences : {};
  return Object.fromEntries(
    profile.accounts
      .filter(({ id }) => Object.hasOwn(stored, id))
      .map(({ id }) => [id, normalizeExternalImagePreferences(stored[id])]),
  );
}

function readEntries(value: unknown, normalize: (entry: unknown) => string | undefined) {
  if (!Array.isArray(value) || value.length > MAX_TRUSTED_ENTRIES) return undefined;
  const entries = value.map(normalize).filter((entry) => entry !== undefined);
  return entries.length === value.length ? [...new Set(entries)] : undefined;
}

export function allowsExternalMailImage(policy: ExternalImagePreferences, sender: unknown): boolean {
  if (policy.mode !== 'trusted') return policy.mode === 'allow';
  const exact = exactSender(sender);
  return (
    exact !== undefined && (policy.senders.includes(exact.address) || policy.domains.includes(exact.domain))
  );
}
