import { type AccountGroup, publicAccountGroups } from '../../../shared/accounts/account-group.ts';
import { normalizeAppearancePatch } from '../../../shared/appearance/appearance.ts';
import {
  normalizeSignatureSettings,
  type SignatureSettings,
  type SignatureTemplate,
} from '../../../shared/compose/signature.ts';
import { MAX_SEARCHES, type SavedSearch, sameSearchName } from '../../../shared/search/saved-search.ts';
import { sameJson } from '../../kit/json-document.ts';
import { validatePreferences } from '../../settings/valid-compose-preferences.ts';
import { inOrderOfAccounts, type PortableComposePreferences } from '../settings/portable-settings.ts';
import {
  hasMailboxes,
  type MailboxSettings,
  SharedSettingsConflict,
  type Side,
  type WorkspaceProjection,
} from './shared-settings-record.ts';
import {
  type Choose,
  createChoice,
  eachVersion,
  mergeFields,
  mergeList,
  mergeMembers,
  mergeRecord,
  type Versions,
} from './three-way.ts';

const MAX_GROUPS = 100;

/** What both sides get. Fails with a conflict where both changed the same and no side is preferred. */
export function mergeShared(
  versions: Versions<WorkspaceProjection>,
  mailboxes: ReadonlySet<string>,
  preferred?: Side,
): WorkspaceProjection {
  const choose = createChoice(preferred);
  const looks = eachVersion(versions, ({ appearance }) => appearance as Record<string, unknown>);
  const appearance = normalizeAppearancePatch(mergeRecord(looks, choose));
  if (!haveMailboxes(versions)) return { appearance };
  const { own, web } = versions;
  const merged = mergeSections(versions, choose);
  requireGroups(merged.accountGroups, mailboxes);
  const savedSearches = withoutEqualNames(merged.savedSearches, { own, web }, preferred);
  if (savedSearches.length > MAX_SEARCHES) throw new SharedSettingsConflict(false);
  return { appearance, ...merged, savedSearches };
}

function haveMailboxes(
  versions: Versions<WorkspaceProjection>,
): versions is Versions<WorkspaceProjection & MailboxSettings> {
  const { base, own, web, unanswered } = versions;
  const writes = unanswered.flatMap((write) => [write.own, write.written]);
  return [base, own, web, ...writes].every(hasMailboxes);
}

function mergeSections(versions: Versions<MailboxSettings>, choose: Choose): MailboxSettings {
  const section = <Name extends keyof MailboxSettings>(name: Name) =>
    eachVersion(versions, (settings) => settings[name]);
  return {
    mailboxAppearance: mergeRecord(section('mailboxAppearance'), (look) => mergeFields(look, choose)),
    senderDisplayNames: mergeRecord(section('senderDisplayNames'), choose),
    folderAppearances: mergeRecord(section('folderAppearances'), (marks) => mergeMarks(marks, choose)),
    externalImagePreferences: mergeRecord(section('externalImagePreferences'), choose),
    accountGroups: mergeList(section('accountGroups'), idOf, (group) => mergeGroup(group, choose)),
    railFavoriteAccounts: mergeMembers(section('railFavoriteAccounts')),
    savedSearches: mergeList(section('savedSearches'), idOf, choose),
    composePreferences: inOrderOfAccounts(
      mergeList(
        section('composePreferences'),
        ({ accountId }) => accountId,
        (entry) => mergeCompose(entry, choose),
      ),
    ),
    signatures: mergeSignatures(section('signatures'), choose),
  };
}

type Marks = MailboxSettings['folderAppearances'][string];

/** A folder that either side still names stays, without a mark if need be: that tells others to forget theirs. */
function mergeMarks(versions: Versions<Marks | undefined>, choose: Choose): Marks | undefined {
  const marks = mergeRecord(
    eachVersion(versions, (entries) => entries ?? {}),
    (mark) =>
      mark.own || mark.web
        ? mergeFields(
            eachVersion(mark, (found) => found ?? {}),
            choose,
          )
        : undefined,
  );
  return Object.keys(marks).length > 0 ? marks : undefined;
}

function mergeGroup(versions: Versions<AccountGroup | undefined>, choose: Choose): AccountGroup | undefined {
  if (!versions.own || !versions.web) return choose(versions);
  const accountIds = mergeMembers(eachVersion(versions, (group) => group?.accountIds ?? []));
  const fields = eachVersion(versions, (group) => group && { ...group, accountIds: [] });
  const merged = mergeFields<AccountGroup>(fields, choose);
  return merged && { ...merged, accountIds };
}

function mergeCompose(
  versions: Versions<PortableComposePreferences | undefined>,
  choose: Choose,
): PortableComposePreferences | undefined {
  if (!versions.own || !versions.web) return choose(versions);
  const signature = choose(eachVersion(versions, (entry) => entry?.signature ?? ''));
  const templates = mergeList(
    eachVersion(versions, (entry) => entry?.templates ?? []),
    idOf,
    choose,
  );
  return { accountId: versions.own.accountId, ...validatePreferences({ signature, templates }) };
}

function mergeSignatures(versions: Versions<SignatureSettings>, choose: Choose): SignatureSettings {
  const merged = {
    templates: mergeList(
      eachVersion(versions, ({ templates }) => templates),
      idOf,
      (template) => mergeFields(template, choose),
    ),
    accounts: mergeRecord(
      eachVersion(versions, ({ accounts }) => accounts),
      (fields) => mergeFields(fields, choose),
    ),
    groups: mergeRecord(
      eachVersion(versions, ({ groups }) => groups),
      choose,
    ),
  };
  const { own, web } = versions;
  return signaturesWithTemplates(merged, [...own.templates, ...web.templates]);
}

/** Checked settings. A template that was deleted while someone chose it elsewhere comes back: the choice is newer. */
export function signaturesWithTemplates(
  settings: SignatureSettings,
  spare: readonly SignatureTemplate[],
): SignatureSettings {
  const { templates, accounts, groups } = settings;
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

/** A group whose parent one side deleted can't be kept anywhere, and choosing a side doesn't bring the parent back. */
function requireGroups(accountGroups: readonly AccountGroup[], mailboxes: ReadonlySet<string>): void {
  const accounts = [...mailboxes].map((id) => ({ id }));
  const usable = publicAccountGroups({ accounts, accountGroups });
  if (usable.length < accountGroups.length || usable.length > MAX_GROUPS) {
    throw new SharedSettingsConflict(false);
  }
}

function withoutEqualNames(
  searches: readonly SavedSearch[],
  { own, web }: Pick<Versions<MailboxSettings>, 'own' | 'web'>,
  preferred: Side | undefined,
): SavedSearch[] {
  const favored = new Set((preferred === 'windows' ? own : web).savedSearches.map(idOf));
  const kept: SavedSearch[] = [];
  for (const search of searches) {
    const index = kept.findIndex(({ name }) => sameSearchName(name, search.name));
    const earlier = kept[index];
    if (!earlier) kept.push(search);
    else if (sameJson(earlier.criteria, search.criteria)) continue;
    else if (!preferred) throw new SharedSettingsConflict(true);
    else if (favored.has(earlier.id) === favored.has(search.id)) throw new SharedSettingsConflict(false);
    else if (favored.has(search.id)) kept[index] = search;
  }
  return kept;
}

const idOf = ({ id }: { id: string }) => id;
