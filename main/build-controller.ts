/*
 * Assembles the controller from the shell, the profile directory and the settings of the build.
 * The sign-in clients are settled first, because both the Google Calendar part and the sign-in
 * environment need them. A single `createController` call then receives the stores, the desktop
 * connections and the callbacks that report changes. The vaults and mail archives share
 * `shell.secrets`, but each has a file or directory of its own.
 */
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { isRecord } from '../shared/records.ts';
import {
  buildGmailClientId,
  readMailOAuthEnvironment,
  readSignInClients,
} from './accounts/sign-in/sign-in-environment.ts';
import { decryptYandexClientSecret } from './accounts/sign-in/windows-secret.ts';
import { createVault } from './accounts/vault.ts';
import { createMailArchive } from './archive/store/create-mail-archive.ts';
import { createOfflineMail } from './archive/store/offline-mail.ts';
import type { createChangeEvents } from './bridge/page-events.ts';
import { MAX_CACHE_BYTES } from './calendar/google/google-calendar-cache.ts';
import { createDraftAttachmentStore } from './compose/drafts/draft-attachments.ts';
import { doubtDueLetters } from './compose/schedule/scheduled-mail.ts';
import { type Controller, createController } from './controller.ts';
import { PROFILE_FILE } from './kit/files/profile-file.ts';
import { RESOURCES } from './kit/program-root.ts';
import { buildSettings } from './kit/system/build-settings.ts';
import { createDesktopNotices } from './notices/desktop-notices.ts';
import type { Program } from './program.ts';
import { createWindowsUpdater } from './update/windows-updater.ts';

/**
 * The Google Calendar cache also passes a size limit; the other vaults here pass none.
 */
const ACCOUNTS_VAULT_BYTES = 12_000_000;
/** A letter being saved or sent delays the quit, but the waiting installer may not wait longer than this. */
const UPDATE_QUIT_PATIENCE = 10_000;

/**
 * Whoever creates `changes` also has to stop it: only its three reporting functions are handed on
 * here, not `stop`.
 */
type Dependencies = Program & { changes: ReturnType<typeof createChangeEvents> };

/**
 * Creates the controller with its files in the profile directory and its connections to the desktop. No file is opened yet.
 */
export async function buildController(dependencies: Dependencies): Promise<Controller> {
  const { shell, env, manifest, syncOrigin, profile, changes, mainWindow } = dependencies;
  // The names passed to this function decide where existing data is found again. After a change of
  // name, the old file would stay behind unread.
  const inProfile = (name: string) => join(profile.directory, name);
  const { signIn, updates, syncService, releaseNotes } = buildSettings;
  // Earlier builds named their clients in two separate files.
  const buildClients = isRecord(signIn)
    ? signIn
    : await readSignInClients(join(RESOURCES, 'mail-oauth.json'));
  // Both settings are needed before releases can be announced. `tellsReleases` below also requires
  // a packaged program on Windows and a profile that isn't isolated.
  const hasReleases = syncService !== undefined && releaseNotes !== undefined;
  // The arguments are evaluated in order, and the sign-in environment is awaited among them. The
  // controller is therefore created only after the profile's own client file has been read, and a
  // rejection there rejects `buildController`. Outside Windows, `unprotectSecret` is left out
  // altogether, since spreading `false` adds no member. The updater is disabled whenever there is
  // a `stagingOrigin`, even an empty one, as the comparison is with undefined.
  return createController({
    vault: createVault({
      path: inProfile(PROFILE_FILE),
      secrets: shell.secrets,
      maxBytes: ACCOUNTS_VAULT_BYTES,
      keepsFormer: true,
      adaptFormer: doubtDueLetters,
    }),
    draftAttachments: createDraftAttachmentStore(inProfile('draft-attachments')),
    archive: createMailArchive({ directory: inProfile('mail-archive'), secrets: shell.secrets }),
    gmailArchive: createMailArchive({
      directory: inProfile('gmail-mail-archive'),
      secrets: shell.secrets,
      orderByDate: true,
    }),
    offlineMail: createOfflineMail({ file: inProfile('offline.vault'), secrets: shell.secrets }),
    gmailIndex: inProfile('gmail-identity.sqlite'),
    calendarVault: createVault({
      path: inProfile('calendar.vault'),
      secrets: shell.secrets,
      keepsFormer: true,
      givesWay: true,
    }),
    secrets: shell.secrets,
    googleCalendar: {
      vault: createVault({
        path: inProfile('google-calendar.vault'),
        secrets: shell.secrets,
        givesWay: true,
      }),
      cacheVault: createVault({
        path: inProfile('google-calendar-cache.vault'),
        secrets: shell.secrets,
        maxBytes: MAX_CACHE_BYTES,
      }),
      gmailClientIds: [buildGmailClientId(buildClients)],
    },
    version: manifest.version,
    tellsReleases: hasReleases && shell.platform === 'windows' && shell.isPackaged && !profile.isIsolated,
    syncOrigin,
    dialogs: shell.dialogs,
    clipboard: shell.clipboard,
    notices: createDesktopNotices({
      notices: shell.notices,
      mainWindow,
      openAddress: shell.openAddress,
      appName: profile.appName,
    }),
    openAddress: shell.openAddress,
    fetchImpl: shell.fetch,
    oauthEnv: await readMailOAuthEnvironment({
      build: buildClients,
      user: await readSignInClients(inProfile('mail-oauth.local.json')),
      environment: env,
      ...(shell.platform === 'windows' && { unprotectSecret: decryptYandexClientSecret }),
    }),
    updates: createWindowsUpdater({
      app: {
        platform: shell.platform,
        isPackaged: shell.isPackaged,
        version: manifest.version,
        temporaryDirectory: tmpdir(),
        // The window gets the limit as an argument, so the updater needn't know what may delay the
        // quit.
        quit: () => mainWindow.quit(UPDATE_QUIT_PATIENCE),
      },
      environment: env,
      configuration: updates,
      feedFile: join(RESOURCES, 'update-feed.json'),
      disabled: dependencies.stagingOrigin !== undefined,
      fetchImpl: shell.fetch,
    }),
    accountsChanged: changes.accountsChanged,
    snapshotChanged: changes.snapshotChanged,
    archiveChanged: changes.archiveChanged,
  });
}
