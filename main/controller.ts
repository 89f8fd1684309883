import type { OperationTable } from '../shared/bridge/operations.ts';
import { createProfileStore } from './profile/profile-store.ts';
import type { Vault } from './profile/vault.ts';
import { SYNC_ORIGIN } from './services/sync/sync-origin.ts';
import type { Clipboard, FileDialogs, OpenAddress } from './shell/desktop-shell.ts';
import { createStateSnapshot } from './state-snapshot.ts';

export type ControllerOptions = {
  vault: Vault;
  version: string;
  /** The sync service of a test build. */
  syncOrigin?: string | undefined;
  dialogs: FileDialogs;
  clipboard: Clipboard;
  openAddress: OpenAddress;
  /** The process environment with the sign-in clients of this build and this user. */
  oauthEnv: Record<string, string | undefined>;
  accountsChanged: () => void;
  archiveChanged: () => void;
};

export type Controller = {
  /** All that the page can call. */
  operations: OperationTable;
  /** Begins the background work, once the page has loaded. */
  start(): void;
  /** Ends the background work and settles when everything is stored. */
  stop(): Promise<void>;
};

/** Builds the services and hands their operations to the bridge. Nothing is read or started yet. */
export function createController(options: ControllerOptions): Controller {
  const { vault, version, syncOrigin = SYNC_ORIGIN, accountsChanged } = options;
  const { load, serializeWrites } = createProfileStore({ vault, syncOrigin, accountsChanged });
  return {
    operations: createStateSnapshot({ load, version, syncOrigin }),
    start() {},
    stop: () => serializeWrites(() => {}),
  };
}
