import { hash } from 'node:crypto';
import { type AccountGroup, withValidParents } from '../../../shared/accounts/account-group.ts';
import { normalizeBadgeColor, normalizeEmoji } from '../../../shared/accounts/badge.ts';
import {
  MAX_SIGNATURE_TEMPLATES,
  normalizeSignatureSettings,
  type SignatureSettings,
  type SignatureTemplate,
} from '../../../shared/compose/signature.ts';
import { isRecord, type JsonRecord } from '../../../shared/records.ts';
import { mailRules } from '../../../shared/rules/mail-rule.ts';
import { publicSavedSearches, type SavedSearch, withOwnNames } from '../../../shared/search/saved-search.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';
import { handedOverRules } from '../../settings/handed-over-rules.ts';
import { comparedMailboxes } from '../shared-rules/rule-scopes.ts';
import { above, isMailbox, type Leaf } from './form.ts';
import { type Address, addressOf, type Change, stepsOf } from './values.ts';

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

/** A mailbox has only one plain signature, so the one that gives way becomes a letter template. */
export function displacedSignature([address, text]: Change): Change[] {
  const [section = '', mailbox = '', field] = stepsOf(address);
  if (field !== 'signature' || typeof text !== 'string') return [];
  // A fixed id keeps a repeated attempt from adding the template twice.
  const id = hash('sha256', text).slice(0, 32);
  return [[addressOf([section, mailbox, 'templates', id]), { id, name: 'Подпись', subject: '', text }]];
}

/** Different searches with one name get a number. */
export function withNumbers(values: readonly Change[]): Change[] {
  const searches = values.map(([, search]) => search as SavedSearch);
  return withOwnNames(searches)
    .filter(({ id, name }) => !searches.some((search) => search.id === id && search.name === name))
    .map((search) => [addressOf(['savedSearches', search.id]), search]);
}

/** Groups that two computers have put inside each other are separated, everywhere in the same way. */
export function withoutCircles(values: readonly Change[]): Change[] {
  const groups = values.flatMap(([address, parentId]) => {
    const [, id = '', field] = stepsOf(address);
    return field === 'parentId' ? [{ id, parentId } as AccountGroup] : [];
  });
  const inOrder = groups.sort((one, other) => (one.id < other.id ? -1 : 1));
  return withValidParents(inOrder, () => true)
    .filter(({ parentId }) => parentId === null)
    .map(({ id }) => [addressOf(['accountGroups', id, 'parentId']), undefined]);
}

const MAX_SIGNATURES_BYTES = 190 * 1024;
export const isFullOfSignatures = above(1, (settings: Partial<SignatureSettings>) => {
  const count = settings.templates?.length ?? 0;
  return Math.max(count / MAX_SIGNATURE_TEMPLATES, bytesOf(settings) / MAX_SIGNATURES_BYTES);
});

/**
 * A mailbox's choice takes its signature along, because other programs refuse the choice of one that isn't there. Where the
 * signatures themselves travel in another way, only the chosen ones are kept.
 */
export function withChosenSignatures(settings: JsonRecord, own: unknown, travels: boolean): JsonRecord {
  const { templates = [], accounts = {}, groups = {} } = settings as Partial<SignatureSettings>;
  const { templates: ours = [] } = (own ?? {}) as Partial<SignatureSettings>;
  const chosen = [...Object.values(accounts).map((one) => one?.templateId), ...Object.values(groups)];
  const isThere = ({ id }: SignatureTemplate) => templates.some((one) => one?.id === id);
  const kept = templates.filter((one) => travels || chosen.includes(one?.id));
  const added = ours.filter((one) => chosen.includes(one?.id) && !isThere(one));
  const next = { ...settings, templates: [...kept, ...added] };
  return isFullOfSignatures(next, settings) ? settings : next;
}

/** The rules of connected mailboxes are compared with the service. The copy still learns which of its rules are gone. */
export function servedRules(profile: ProfileDocument) {
  const mailboxes = comparedMailboxes(profile);
  const served = handedOverRules(profile);
  const copied = profile.syncedCopy?.agreed?.settings.remote ?? {};
  return (address: Address, accountId: string) =>
    mailboxes.has(accountId) && (served.has(stepsOf(address)[1] ?? '') || !(address in copied));
}
