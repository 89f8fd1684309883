import { randomUUID } from 'node:crypto';
import { publicAccountGroups } from '../../../shared/accounts/account-group.ts';
import {
  normalizeSignatureSettings,
  type RevisedSignatureSettings,
  type SignatureSettings,
  type SignatureTemplate,
  usableSignatureSettings,
} from '../../../shared/compose/signature.ts';
import { unlessRefused } from '../../../shared/records.ts';
import { idOf, type Place, type SharedSetting, translateRecord, withOthers } from './setting-contract.ts';
import { fieldsOf, listOf, recordOf, whole, within } from './three-way.ts';

export const mailSignatures: SharedSetting<SignatureSettings> = {
  label: 'Подписи писем',
  keys: ['mailSignatures'],
  empty: { templates: [], accounts: {}, groups: {} },
  read(stored, mailboxes) {
    const signatures = usableSignatureSettings(stored);
    return { ...signatures, accounts: translateRecord(signatures.accounts, mailboxes, (entry) => entry) };
  },
  merge: within(
    (versions, terms) => {
      const merged = mergeParts(versions, terms) ?? versions.own;
      return withNamedTemplates(merged, [...versions.own.templates, ...versions.theirs.templates]);
    },
    (merged) => unlessRefused(() => normalizeSignatureSettings(merged)) !== undefined,
  ),
  write(stored, incoming, place) {
    const previous = usableSignatureSettings(stored);
    const accounts = withOthers(previous.accounts, incoming.accounts, place);
    const groups = place.isShared ? incoming.groups : groupChoices(previous, incoming, place);
    return normalizeSignatureSettings(
      withNamedTemplates({ ...incoming, accounts, groups }, previous.templates),
    );
  },
  complete: (next, former): RevisedSignatureSettings => ({
    ...withNamedTemplates(next, former.templates),
    revision: randomUUID(),
  }),
};

const mergeParts = fieldsOf<SignatureSettings>({
  templates: listOf<SignatureTemplate>(fieldsOf(), idOf),
  accounts: recordOf(fieldsOf()),
  groups: recordOf(whole),
});

/** Returns the choices for all existing groups: the incoming one, or ours for a local group. */
function groupChoices(
  previous: SignatureSettings,
  incoming: SignatureSettings,
  { profile, ownGroupIds }: Place,
): Record<string, string> {
  const kept = Object.entries(previous.groups).filter(([id]) => ownGroupIds?.has(id));
  const known = new Set(publicAccountGroups(profile).map(idOf));
  return Object.fromEntries([...kept, ...Object.entries(incoming.groups)].filter(([id]) => known.has(id)));
}

/** Restores templates that were deleted on one side but chosen on the other. */
function withNamedTemplates(
  settings: SignatureSettings,
  spare: readonly SignatureTemplate[] = [],
): SignatureSettings {
  const { templates = [], accounts = {}, groups = {} } = settings;
  const named = new Set([
    ...Object.values(accounts).map(({ templateId }) => templateId),
    ...Object.values(groups),
  ]);
  const known = new Map(templates.map((template) => [template.id, template]));
  for (const template of spare) {
    if (named.has(template.id) && !known.has(template.id)) known.set(template.id, template);
  }
  return { ...settings, templates: [...known.values()] };
}
