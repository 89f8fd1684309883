import { normalizeBadgeColor, normalizeEmoji } from '../../../shared/accounts/badge.ts';
import { normalizeSignatureSettings, type SignatureSettings } from '../../../shared/compose/signature.ts';
import { isRecord, type JsonRecord } from '../../../shared/records.ts';
import { mailRules } from '../../../shared/rules/mail-rule.ts';
import { publicSavedSearches } from '../../../shared/search/saved-search.ts';
import { isMailbox, type Leaf } from './form.ts';

/** Reads what the rest of the program accepts, and refuses everything else. */
export const checked = <Value>(value: Value | null | undefined): Value => {
  if (value === undefined || value === null) throw new Error('Another version has written this.');
  return value;
};
export const eachOf = (names: readonly string[], read: (name: string, value: unknown) => unknown) =>
  Object.fromEntries(names.map((name) => [name, (value: unknown) => read(name, value)]));

export const bytesOf = (value: unknown) => Buffer.byteLength(JSON.stringify(value ?? null));
export const badge = { emoji: normalizeEmoji, color: normalizeBadgeColor };

const signatures = (settings: Partial<SignatureSettings>) =>
  normalizeSignatureSettings({ templates: [], accounts: {}, groups: {}, ...settings });
const SAMPLE = {
  id: '00000000-0000-4000-8000-000000000000',
  name: 'x',
  blocks: [{ type: 'text', text: 'x', style: 'normal' }],
};
export const readTemplateField = (name: string, value: unknown) =>
  (signatures({ templates: [{ ...SAMPLE, [name]: value } as never] }).templates[0] as JsonRecord)[name];

/** Reads one field of a mailbox's signature. */
export const readSignatureField = (name: string, value: unknown) => {
  const account = { title: '', website: '', personalUrl: '', [name]: value } as never;
  return (signatures({ accounts: { a: account } }).accounts.a as JsonRecord)[name];
};

/** Refuses what belongs to a mailbox that isn't here. */
const unlessElsewhere = <Value>(value: Value, mailbox: string | undefined) =>
  checked(mailbox === undefined || isMailbox(mailbox) ? value : undefined);
export const search: Leaf = (stored) => {
  const [read] = publicSavedSearches([stored]);
  return unlessElsewhere(read, read?.criteria.accountId);
};
export const rule: Leaf = (stored) => {
  const id = isRecord(stored) ? String(stored.accountId) : '';
  return unlessElsewhere(mailRules([stored], [{ id }], true)[0], id);
};
