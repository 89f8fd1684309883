/*
 * Asks for the latest release and shows at most one notification for each version above the
 * running one. A call makes the local checks first, then the request, then records the version in
 * the profile, and only then notifies. Because the record comes first, a notification that fails
 * is not repeated. `isCurrent` lets the caller withdraw a call that is still waiting.
 */
import { notificationPreferences } from '../../shared/notices/notification-preferences.ts';
import { isRecord } from '../../shared/records.ts';
import { compareVersions } from '../../shared/version.ts';
import { buildSettings } from '../kit/system/build-settings.ts';
import { changeIf } from '../profile/change-if.ts';
import type { ProfileDocument, ProfileStore } from '../profile/profile-document.ts';
import { askService } from '../sync/service/ask-service.ts';
import { SYNC_ORIGIN } from '../sync/service/sync-origin.ts';
import { isQuietNow } from './quiet-now.ts';

declare module '../profile/profile-document.ts' {
  interface ProfileDocument {
    /** The last version that the user was notified about. */
    notifiedReleaseVersion?: string;
  }
}

const { releaseNotes = 'https://velmora-mail.invalid/releases/' } = buildSettings;
const DEADLINE_MS = 10_000;
const MAX_BYTES = 2_048;

type Dependencies = ProfileStore & {
  fetchImpl: typeof fetch;
  version: string;
  /** Whether this desktop can show notifications. Otherwise nothing is marked as shown. */
  canNotify(): Promise<boolean>;
  notify(notice: { title: string; body: string; url: string }): Promise<unknown>;
};

/** Whether the address can be the folder for pages named after versions. */
export function isReleaseFolder(address: unknown): boolean {
  // The closing slash matters because `latestRelease` appends the version directly: a folder
  // ending in `/releases/` and 1.5.0 give `/releases/1.5.0`.
  return typeof address === 'string' && /^https:\/\/.+\/$/.test(address) && URL.canParse(address);
}

/** Notifies once about each new version of the program. */
export function createReleasePoll(dependencies: Dependencies) {
  const { load, mutate, fetchImpl, version, canNotify, notify } = dependencies;

  async function latestRelease(): Promise<{ version: string; url: string } | undefined> {
    const reply = await askService({
      fetchImpl,
      address: `${SYNC_ORIGIN}/v1/releases/latest`,
      timeoutMs: DEADLINE_MS,
      maxBytes: MAX_BYTES,
    });
    // A failed reply, or one that is no record, leaves both members undefined, so it counts as no
    // release and not as an error.
    const { version: latest, url } = reply.ok && isRecord(reply.value) ? reply.value : {};
    // Any other address could be misleading, so it is refused.
    const isOwnPage = typeof latest === 'string' && url === `${releaseNotes}${latest}`;
    return isOwnPage ? { version: latest, url } : undefined;
  }

  return async (isCurrent: () => boolean): Promise<void> => {
    // Evaluated anew at each use, because quiet hours can begin or the caller can withdraw during
    // a wait.
    const isAllowed = ({ notificationPreferences: stored, accounts }: ProfileDocument) =>
      isCurrent() && !isQuietNow(notificationPreferences(stored, accounts));
    if (!isAllowed(await load()) || !(await canNotify())) return;
    const release = await latestRelease();
    if (!release || compareVersions(release.version, version) <= 0) return;
    const isNew = (profile: ProfileDocument) =>
      isAllowed(profile) &&
      (!profile.notifiedReleaseVersion ||
        compareVersions(release.version, profile.notifiedReleaseVersion) > 0);
    // Avoids queueing a write when the version is already recorded.
    if (!isNew(await load())) return;
    const isNoted = await changeIf(mutate, (profile) => {
      // Repeated on the document being changed, because another call may have recorded the version
      // since the load above. Returning false abandons the write, and then nothing is shown.
      if (!isNew(profile)) return false;
      profile.notifiedReleaseVersion = release.version;
      return true;
    });
    if (!isNoted || !isCurrent()) return;
    await notify({
      title: `Доступна версия ${release.version}`,
      body: 'Откройте страницу релиза, чтобы скачать обновление.',
      url: release.url,
    });
  };
}
