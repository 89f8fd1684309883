/*
 * Wires the parts of Google Calendar together. The sign-in object goes to the connection of this
 * computer, the other connection works through the sync service, and the operations for the page
 * are built on both. Nothing is kept here beyond these objects.
 */
import { usedGmailClientIds } from '../../accounts/sign-in/sign-in-clients.ts';
import type { MailOAuthEnvironment } from '../../accounts/sign-in/sign-in-environment.ts';
import type { Vault } from '../../accounts/vault.ts';
import type { ProfileStore } from '../../profile/profile-document.ts';
import type { FileDialogs, OpenAddress } from '../../shell/desktop-shell.ts';
import { chooseGoogleCalendarClient } from './choose-client.ts';
import { createDesktopGoogleCalendar } from './google-calendar.ts';
import { createGoogleCalendarOAuth } from './google-calendar-sign-in.ts';
import { createGoogleCalendarSync } from './google-calendar-sync.ts';
import { createSharedGoogleCalendar } from './shared-google-calendar.ts';

export type GoogleCalendarStores = {
  vault: Vault;
  cacheVault: Vault;
  /** The clients of this build for signing in to mailboxes. */
  gmailClientIds: readonly (string | undefined)[];
};

type Dependencies = GoogleCalendarStores &
  Pick<ProfileStore, 'load'> & {
    oauthEnv: MailOAuthEnvironment;
    dialogs: FileDialogs;
    openExternal: OpenAddress;
    origin: string;
    fetchImpl: typeof fetch;
  };

/** Creates both connections to Google Calendar: the one of this computer and the one of the sync service. */
export function createGoogleCalendarService(dependencies: Dependencies) {
  const { load, oauthEnv: env, dialogs, openExternal, origin, fetchImpl } = dependencies;
  const { vault, cacheVault, gmailClientIds } = dependencies;
  // The running attempt is kept inside this object. `local` and `cancel` must therefore share it,
  // or cancelling wouldn't reach the sign-in that `local` has started.
  const oauth = createGoogleCalendarOAuth({ openExternal, fetchImpl, env, gmailClientIds });
  const local = createGoogleCalendarSync({
    vault,
    cacheVault,
    oauth,
    fetchImpl,
    chooseClient: () => chooseGoogleCalendarClient(dialogs),
    // Loads the profile at each call, so that mailboxes added after the start are taken into
    // account.
    getGmailClientIds: async () => usedGmailClientIds(await load()),
  });
  const shared = createSharedGoogleCalendar({ load, origin, fetchImpl });
  // `cancel` concerns the browser sign-in of this computer, not the connection through the sync
  // service.
  return {
    cancel: oauth.cancel,
    operations: createDesktopGoogleCalendar({ load, local, shared, openExternal }),
  };
}
