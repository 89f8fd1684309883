import type { MailAccount, PublicMailAccount } from '../shared/accounts/account.ts';
import { publicAccountGroups } from '../shared/accounts/account-group.ts';
import { normalizeAppearance } from '../shared/appearance/appearance.ts';
import type { OperationTable } from '../shared/bridge/operations.ts';
import type { PublicDraft } from '../shared/compose/draft.ts';
import type { ScheduledMailView } from '../shared/compose/scheduled-mail.ts';
import type { CloudMailCapabilities } from '../shared/connected/capabilities.ts';
import type { FolderAppearances } from '../shared/mail/folder.ts';
import { publicSavedSearches } from '../shared/search/saved-search.ts';
import type { SyncPublicState } from '../shared/sync/public-state.ts';
import { publicAccount } from './accounts/mail-account.ts';
import { isReleased } from './accounts/released-mailbox.ts';
import type { MailOAuthService } from './accounts/sign-in/mail-oauth.ts';
import { moveFolderAppearances } from './changes/folder-settings.ts';
import type { MailMutationQueue } from './changes/mail-mutation-queue.ts';
import type { SharedDraftState } from './compose/shared-drafts/shared-draft-view.ts';
import type { ProfileDocument, ProfileStore } from './profile/profile-document.ts';
import { cleanFolderAppearances } from './settings/folder-appearances.ts';
import { effectiveExternalImagePreferences } from './settings/image-policies.ts';
import { senderNamesForAccounts } from './settings/sender-names.ts';
import type { SecretStore } from './shell/desktop-shell.ts';
import { NO_SERVICE, SYNC_ORIGIN } from './sync/service/sync-origin.ts';
import type { createSharedSettings } from './sync/shared-settings/shared-settings.ts';

type Dependencies = {
  load: ProfileStore['load'];
  /** Addresses of mailboxes whose connection was changed automatically. */
  reroutingNews(profile: ProfileDocument): string[];
  version: string;
  syncOrigin: string;
  mutations: Pick<MailMutationQueue, 'status' | 'jobsFor'>;
  mailOAuth: Pick<MailOAuthService, 'hasConfiguration'>;
  localDrafts: (profile: ProfileDocument) => PublicDraft[];
  localSchedules: (profile: ProfileDocument) => ScheduledMailView[];
  /** Ends an expired session before it answers. */
  accountSync: { publicState(): Promise<SyncPublicState> };
  sharedSettings: { refresh(): unknown } & Pick<
    ReturnType<typeof createSharedSettings>,
    'error' | 'conflict' | 'asked' | 'mailboxAppearance'
  >;
  sharedDrafts(profile: ProfileDocument): Promise<SharedDraftState>;
  cloudMail: { capabilities(profile: ProfileDocument): CloudMailCapabilities };
  secrets: Pick<SecretStore, 'advice'>;
};

export function createStateSnapshot(dependencies: Dependencies) {
  const { load, version, syncOrigin, mutations, mailOAuth, accountSync, sharedSettings, sharedDrafts } =
    dependencies;
  const { localDrafts, localSchedules, cloudMail, reroutingNews, secrets } = dependencies;

  function listedAccount(
    profile: ProfileDocument,
    stored: MailAccount,
    shared: SharedDraftState,
  ): PublicMailAccount {
    const account = publicAccount(stored);
    const lostItsClient = account.authType && stored.oauth && !mailOAuth.hasConfiguration(profile, stored);
    if (lostItsClient) account.authRequired = true;
    if (isReleased(stored, profile)) account.isReleased = true;
    if (!shared.ids.includes(stored.id)) return account;
    const isManagedImap = stored.provider === 'custom';
    const canSchedule =
      shared.schedulingEnabled &&
      stored.cloudConnection?.status === 'connected' &&
      (!isManagedImap || shared.managedImapScheduling);
    return { ...account, sharedDrafts: true, ...(canSchedule && { sharedScheduling: true }) };
  }

  /** Shows folder marks under the names given by queued renames. The stored marks follow when the renames are done. */
  function folderAppearances(profile: ProfileDocument): FolderAppearances {
    const projected = { ...profile };
    const entries = profile.accounts.map((account) => {
      for (const { appliedAt, folderChange } of mutations.jobsFor(profile, account)) {
        const { previousPath, path } = folderChange ?? {};
        if (appliedAt !== undefined || !folderChange || !previousPath || !path) continue;
        moveFolderAppearances(projected, account.id, { ...folderChange, previousPath, path });
      }
      return [account.id, cleanFolderAppearances(projected.folderAppearances?.[account.id])] as const;
    });
    return Object.fromEntries(entries.filter(([, marks]) => Object.keys(marks).length > 0));
  }

  return {
    async getState() {
      void sharedSettings.refresh();
      const sync = await accountSync.publicState();
      const profile = await load();
      const shared = await sharedDrafts(profile);
      const drafts = [...shared.drafts, ...localDrafts(profile)];
      const sharedDraftError =
        shared.error ??
        (sync.dataKeyUnavailable &&
          'Ключ общих черновиков временно недоступен. Повторите синхронизацию в настройках.');
      const workspaceSyncError = sharedSettings.error(profile);
      const appearance = normalizeAppearance(profile.appearance);
      const { accounts, railFavoriteAccounts } = profile;
      const reroutedMailboxes = reroutingNews(profile);
      // Asked only before the first mailbox, because the answer delays the window.
      const keyringAdvice = accounts.length === 0 && (await secrets.advice?.());
      return {
        accounts: accounts.map((account) => listedAccount(profile, account, shared)),
        drafts: drafts.toSorted((first, second) => compareTexts(second.updatedAt, first.updatedAt)),
        sync,
        version,
        ...(sharedDraftError && { sharedDraftError }),
        ...(workspaceSyncError && { workspaceSyncError }),
        ...(sharedSettings.conflict(profile) && {
          workspaceConflict: true,
          workspaceConflictSettings: sharedSettings.asked(profile),
        }),
        mailMutations: mutations.status(profile),
        ...(syncOrigin === NO_SERVICE && { withoutSyncService: true }),
        ...(syncOrigin !== SYNC_ORIGIN && { stagingSyncOrigin: syncOrigin }),
        ...(keyringAdvice && { keyringAdvice }),
        mailConnections: cloudMail.capabilities(profile),
        ...(reroutedMailboxes.length > 0 && { reroutedMailboxes }),
        localMailReminders: true,
        ...(appearance && { appearance }),
        mailboxAppearance: sharedSettings.mailboxAppearance(profile),
        senderDisplayNames: senderNamesForAccounts(profile),
        offlineReading: profile.offlineReading === true,
        scheduledMail: [...shared.schedules, ...localSchedules(profile)],
        savedSearches: publicSavedSearches(profile.savedSearches),
        accountGroups: publicAccountGroups(profile),
        ...(Array.isArray(railFavoriteAccounts) && {
          railFavoriteAccounts: railFavoriteAccounts.filter((id) =>
            accounts.some((account) => account.id === id),
          ),
        }),
        externalImagePreferences: effectiveExternalImagePreferences(profile),
        folderAppearances: folderAppearances(profile),
      };
    },
  } satisfies Partial<OperationTable>;
}

function compareTexts(first = '', second = ''): number {
  return Number(first > second) - Number(first < second);
}
