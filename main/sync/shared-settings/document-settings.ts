import { normalizeMailboxAppearance } from '../../../shared/accounts/mailbox-appearance.ts';
import { normalizeAppearancePatch } from '../../../shared/appearance/appearance.ts';
import { normalizeSenderDisplayName } from '../../../shared/compose/sender-display-name.ts';
import { isRecord, type JsonRecord } from '../../../shared/records.ts';
import { publicSavedSearches } from '../../../shared/search/saved-search.ts';
import { cleanFolderAppearances } from '../../settings/folder-appearances.ts';
import { validatePreferences } from '../../settings/valid-compose-preferences.ts';
import { remapSettings } from '../settings/portable-settings.ts';
import type { WorkspaceDocument } from './sealed-workspace.ts';
import { unreadableSettings, type WorkspaceProjection } from './shared-settings-record.ts';

export const LISTS = [
  'accountGroups',
  'railFavoriteAccounts',
  'savedSearches',
  'composePreferences',
] as const;
export const RECORDS = [
  'mailboxAppearance',
  'senderDisplayNames',
  'folderAppearances',
  'externalImagePreferences',
] as const;
export type Mailboxes = ReadonlySet<string>;
export const NO_SIGNATURES = { templates: [], accounts: {}, groups: {} };

/**
 * The settings of a document that concern these mailboxes. What is damaged fails as a whole: left out, it would look as
 * if the other side had deleted it.
 */
export function projectRemote(document: WorkspaceDocument, mailboxes: Mailboxes): WorkspaceProjection {
  const appearance = normalizeAppearancePatch(document.appearance);
  if (mailboxes.size === 0) return { appearance };
  const lists = Object.fromEntries(LISTS.map((name) => [name, readList(document[name])]));
  const [looks = {}, names = {}, marks = {}, policies = {}] = RECORDS.map((name) => readMap(document[name]));
  for (const entry of readList(document.composePreferences)) {
    if (!isRecord(entry)) throw unreadableSettings();
    if (mailboxes.has(String(entry.accountId))) validatePreferences(entry);
  }

  const ids = [...mailboxes];
  const {
    accountGroups = [],
    savedSearches = [],
    railFavoriteAccounts = [],
    composePreferences = [],
    externalImagePreferences = {},
    mailSignatures = NO_SIGNATURES,
  } = remapSettings({
    settings: {
      ...lists,
      externalImagePreferences: policies,
      mailSignatures: readMap(document.signatures, NO_SIGNATURES),
    },
    accounts: ids.map((id) => ({ id })),
    targets: new Map(ids.map((id) => [id, id])),
  });
  const searches = readList(document.savedSearches);
  const isComplete =
    accountGroups.length === readList(document.accountGroups).length &&
    publicSavedSearches(searches).length === searches.length;
  if (!isComplete) throw unreadableSettings();

  const ofMailboxes = <Entry>(record: JsonRecord, read: (entry: unknown) => Entry | null | undefined) =>
    recordOf(ids, (id) => (Object.hasOwn(record, id) ? read(record[id]) : undefined));
  return {
    appearance,
    mailboxAppearance: ofMailboxes(looks, (look) => unlessEmpty(normalizeMailboxAppearance(look))),
    senderDisplayNames: ofMailboxes(names, normalizeSenderDisplayName),
    folderAppearances: ofMailboxes(marks, (found) => unlessEmpty(cleanFolderAppearances(found, true))),
    externalImagePreferences,
    accountGroups,
    railFavoriteAccounts,
    savedSearches,
    composePreferences,
    signatures: mailSignatures,
  };
}

export function readList(value: unknown = []): unknown[] {
  if (!Array.isArray(value)) throw unreadableSettings();
  return value;
}

export function readMap(value: unknown, absent: JsonRecord = {}): JsonRecord {
  if (value === undefined) return absent;
  if (!isRecord(value)) throw unreadableSettings();
  return value;
}

/** The values that there are, by id. */
export function recordOf<Entry>(
  ids: Iterable<string>,
  read: (id: string) => Entry | null | undefined,
): Record<string, Entry> {
  return Object.fromEntries(
    [...ids].flatMap((id) => {
      const entry = read(id);
      return entry === undefined || entry === null ? [] : [[id, entry]];
    }),
  );
}

export function unlessEmpty<Value extends object>(value: Value): Value | undefined {
  return Object.keys(value).length > 0 ? value : undefined;
}
