export type AutoSyncPublicState = {
  status: 'ready' | 'syncing' | 'conflict' | 'error';
  lastSynced?: string;
  conflicts?: string[];
  settingsConflicts?: string[];
  error?: string;
  retryAt?: number;
};

/** The sync session as the page sees it: no token, no key. */
export type SyncPublicState = {
  email: string;
  connected: boolean;
  /** Mail of another sync account is stored on this computer and appears again after signing in to that account. */
  hasOtherMail?: true;
  userId?: string;
  lastSynced?: string;
  legacyCopy?: true;
  dataKeyLocked?: true;
  dataKeyUnavailable?: true;
  managedDataKeys?: true;
  managedDataKey?: true;
  auto?: AutoSyncPublicState;
};
