import { randomUUID } from 'node:crypto';
import { publicAccountGroups } from '../../../shared/accounts/account-group.ts';
import {
  normalizeSignatureSettings,
  type SignatureSettings,
  type SignatureTemplate,
} from '../../../shared/compose/signature.ts';
import { sameJson } from '../../kit/json-document.ts';
import { idOf, type Place, type SharedSetting, translateRecord, withOthers } from './setting-contract.ts';
import { fieldsOf, listOf, recordOf, unlessTooMuch, whole } from './three-way.ts';

export const mailSignatures: SharedSetting<SignatureSettings> = {
  label: 'Подписи писем',
  keys: ['mailSignatures'],
  empty: { templates: [], accounts: {}, groups: {} },
  read(stored, mailboxes) {
    const signatures = normalizeSignatureSettings(stored);
    return { ...signatures, accounts: translateRecord(signatures.accounts, mailboxes, (entry) => entry) };
  },
  merge(versions, terms) {
    const merged = mergeParts(versions, terms) ?? versions.own;
    const spare = [...versions.own.templates, ...versions.theirs.templates];
    return unlessTooMuch(versions, terms, () => withNamedTemplates(merged, spare));
  },
  write(stored, incoming, place) {
    const previous = normalizeSignatureSettings(stored);
    const { templates } = incoming;
    const accounts = withOthers(previous.accounts, incoming.accounts, place);
    const groups = place.isShared ? incoming.groups : groupChoices(previous, incoming, place);
    const next = withNamedTemplates({ templates, accounts, groups }, previous.templates);
    if (place.profile) return next;
    const revised = { ...next, revision: randomUUID() };
    return sameJson(next, previous) ? (stored as SignatureSettings) : revised;
  },
};

const mergeParts = fieldsOf<SignatureSettings>({
  templates: listOf<SignatureTemplate>(fieldsOf(), idOf),
  accounts: recordOf(fieldsOf()),
  groups: recordOf(whole),
});

/** The choices of the groups that there are now: the incoming one, or ours for a group of this computer alone. */
function groupChoices(
  previous: SignatureSettings,
  incoming: SignatureSettings,
  { profile, ownGroupIds }: Place,
): Record<string, string> {
  const kept = Object.entries(previous.groups).filter(([id]) => ownGroupIds?.has(id));
  const known = new Set(profile && publicAccountGroups(profile).map(idOf));
  return Object.fromEntries([...kept, ...Object.entries(incoming.groups)].filter(([id]) => known.has(id)));
}

/** Checked settings. A template that was deleted while someone chose it elsewhere comes back: the choice is newer. */
function withNamedTemplates(
  { templates, accounts, groups }: SignatureSettings,
  spare: readonly SignatureTemplate[],
): SignatureSettings {
  const named = new Set([
    ...Object.values(accounts).map(({ templateId }) => templateId),
    ...Object.values(groups),
  ]);
  const known = new Map(templates.map((template) => [template.id, template]));
  for (const template of spare) {
    if (named.has(template.id) && !known.has(template.id)) known.set(template.id, template);
  }
  return normalizeSignatureSettings({ templates: [...known.values()], accounts, groups });
}
