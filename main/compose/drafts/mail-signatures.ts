/*
 * Reads and saves the signature settings of the profile, showing the editor only entries whose
 * account, group and signature exist. Each reading carries a revision, a hash of the shown
 * settings, and a save must return it, so an editor with outdated settings can't overwrite newer
 * ones. Hidden choices are merged back in before the write.
 */
import { hash } from 'node:crypto';
import { publicAccountGroups } from '../../../shared/accounts/account-group.ts';
import type { OperationTable } from '../../../shared/bridge/operations.ts';
import {
  normalizeSignatureSettings,
  type RevisedSignatureSettings,
  type SignatureSettings,
  withoutMissing,
} from '../../../shared/compose/signature.ts';
import { UserError } from '../../../shared/user-error.ts';
import { sameJson } from '../../kit/input/json-document.ts';
import type { ProfileDocument, ProfileStore } from '../../profile/profile-document.ts';

declare module '../../profile/profile-document.ts' {
  interface ProfileDocument {
    mailSignatures?: SignatureSettings;
  }
}

export function createMailSignatures({ load, mutate }: ProfileStore) {
  return {
    async getSignatureSettings() {
      return visibleSettings(await load());
    },
    async saveSignatureSettings(input) {
      const settings = normalizeSignatureSettings(input);
      return mutate((profile) => {
        // Compared inside `mutate`, against the profile that is about to change rather than an
        // earlier reading.
        if (visibleSettings(profile).revision !== input.revision) {
          throw new UserError(
            'Настройки подписей изменились. Откройте редактор заново и повторите изменения.',
          );
        }
        profile.mailSignatures = withUnseen(settings, profile.mailSignatures ?? settings);
        const saved = visibleSettings(profile);
        // An entry for an account deleted since the editor loaded its list would be missing from
        // `saved`, so the two differ and the save is refused instead of silently losing it.
        if (!sameJson(saved, { ...settings, revision: saved.revision })) {
          throw new UserError('Обновите список аккаунтов и групп перед сохранением подписи.');
        }
        return saved;
      });
    },
  } satisfies Partial<OperationTable>;
}

/** Omits the entries of accounts, groups and signatures that no longer exist. */
function visibleSettings(profile: ProfileDocument): RevisedSignatureSettings {
  const stored = profile.mailSignatures && withoutMissing(profile.mailSignatures);
  const { templates, accounts, groups } = normalizeSignatureSettings(stored);
  const settings = {
    templates,
    accounts: entriesOf(accounts, profile.accounts),
    groups: entriesOf(groups, publicAccountGroups(profile)),
  };
  // Computed from the visible part alone, so a change to a hidden entry doesn't make an open
  // editor outdated.
  return { ...settings, revision: hash('sha256', JSON.stringify(settings)) };
}

/** The editor doesn't show choices of signatures that have yet to arrive. They stay unless the user has made others. */
function withUnseen(settings: SignatureSettings, stored: SignatureSettings): SignatureSettings {
  const shown = withoutMissing(stored);
  const accounts = Object.entries(settings.accounts).map(([id, fields]) => {
    const isShown = shown.accounts[id]?.templateId === stored.accounts?.[id]?.templateId;
    // The spread comes last, so a `templateId` chosen by the user replaces the hidden one, which
    // otherwise stays.
    return [id, isShown ? fields : { templateId: stored.accounts[id]?.templateId, ...fields }];
  });
  const unseen = Object.entries(stored.groups ?? {}).filter(([id]) => !Object.hasOwn(shown.groups, id));
  return {
    ...settings,
    accounts: Object.fromEntries(accounts),
    groups: { ...Object.fromEntries(unseen), ...settings.groups },
  };
}

function entriesOf<Entry>(map: Record<string, Entry>, existing: readonly { id: string }[]) {
  const ids = new Set(existing.map(({ id }) => id));
  return Object.fromEntries(Object.entries(map).filter(([id]) => ids.has(id)));
}
