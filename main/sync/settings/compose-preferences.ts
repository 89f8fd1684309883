import { hash } from 'node:crypto';
import type { ComposePreferences, ComposeTemplate } from '../../../shared/compose/compose-preferences.ts';
import { isRecord, unlessRefused } from '../../../shared/records.ts';
import { usablePreferences, validatePreferences } from '../../settings/valid-compose-preferences.ts';
import {
  idOf,
  type Mailboxes,
  type Place,
  type SharedSetting,
  translateEntries,
} from './setting-contract.ts';
import { fieldsOf, listOf, type Merge, whole, within } from './three-way.ts';

/** Signature and templates of one account. The recipient history stays on the computer. */
type PortableComposePreferences = Omit<ComposePreferences, 'recipients'>;

/** Sorted by id, because the order in a profile changes with every letter sent. */
export const composePreferences: SharedSetting<PortableComposePreferences[]> = {
  label: 'Настройки редактора писем',
  keys: ['composePreferences', 'configuredComposeAccounts'],
  empty: [],
  read(stored, mailboxes) {
    const list = stored as unknown[];
    const entries = translateEntries(cleanEntries(list, mailboxes), mailboxes);
    return entries.length > 0 || list.length === 0 ? inOrderOfAccounts(entries) : undefined;
  },
  merge: (versions, terms) => inOrderOfAccounts(mergeEntries(versions, terms)),
  write(stored, incoming, place) {
    const { isShared, mailboxes } = place;
    const entries = new Map((stored as ComposePreferences[]).map((entry) => [entry.accountId, entry]));
    const next = new Map(incoming.map((entry) => [entry.accountId, entry]));
    for (const accountId of mailboxes) {
      const known = entries.get(accountId);
      const recipients = known?.recipients ?? [];
      const entry = next.get(accountId);
      if (entry) entries.set(accountId, { ...entry, recipients });
      else if (recipients.length > 0 || (known && !isShared)) {
        entries.set(accountId, { accountId, signature: '', templates: [], recipients });
      } else entries.delete(accountId);
    }
    noteConfigured(place, next);
    return [...entries.values()];
  },
};

/** The shared document also stores the recipient history of the browser, which must stay there. */
export const sharedComposePreferences: SharedSetting<PortableComposePreferences[]> = {
  ...composePreferences,
  complete(next, former) {
    const ids = new Set(next.map(({ accountId }) => accountId));
    const gone = (former as ComposePreferences[]).filter(
      ({ accountId, recipients }) => !ids.has(accountId) && recipients?.length > 0,
    );
    const emptied = gone.map((entry) => ({ ...entry, signature: '', templates: [] }));
    return [...next.map((entry) => ({ recipients: [], ...entry })), ...emptied];
  },
};

/** Marks the synced entries as saved on purpose. */
function noteConfigured({ profile, isShared, mailboxes }: Place, next: ReadonlyMap<string, unknown>): void {
  const configured = new Set(profile.configuredComposeAccounts);
  for (const accountId of mailboxes) {
    if (next.has(accountId)) configured.add(accountId);
    else configured.delete(accountId);
  }
  const isNew = profile.configuredComposeAccounts === undefined;
  if (configured.size > 0 || !isShared || !isNew) profile.configuredComposeAccounts = [...configured];
}

function cleanEntries(stored: readonly unknown[], { configured }: Mailboxes): PortableComposePreferences[] {
  const entries = new Map<string, PortableComposePreferences>();
  for (const entry of stored) {
    if (!isRecord(entry) || typeof entry.accountId !== 'string') continue;
    const { accountId } = entry;
    const preferences = usablePreferences(entry);
    const isSet = preferences.signature !== '' || preferences.templates.length > 0;
    if (!configured || configured.has(accountId) || isSet) {
      entries.set(accountId, { accountId, ...preferences });
    }
  }
  return [...entries.values()];
}

const mergeFields = fieldsOf<PortableComposePreferences>(
  { templates: listOf<ComposeTemplate>(whole, idOf) },
  { signature: '' },
);
const mergeEntry: Merge<PortableComposePreferences | undefined> = (versions, terms) => {
  const merged = mergeFields(versions, terms);
  if (!merged) return undefined;
  const { signature, templates } = merged;
  const displaced = terms.isFirst ? versions.own?.signature : undefined;
  const isKept = !displaced || displaced === signature || templates.some(({ text }) => text === displaced);
  return isKept ? merged : { ...merged, templates: [...templates, asTemplate(displaced)] };
};
const mergeEntries = listOf(
  within(mergeEntry, (entry) => !entry || unlessRefused(() => validatePreferences(entry)) !== undefined),
  ({ accountId }) => accountId,
);

/** A mailbox has only one signature, so the replaced text becomes a letter template. */
function asTemplate(signature: string): ComposeTemplate {
  // A fixed id keeps a repeated attempt from adding the template twice.
  return { id: hash('sha256', signature).slice(0, 32), name: 'Подпись', subject: '', text: signature };
}

function inOrderOfAccounts<Entry extends { accountId: string }>(entries: readonly Entry[]): Entry[] {
  return entries.toSorted((one, other) => (one.accountId < other.accountId ? -1 : 1));
}
