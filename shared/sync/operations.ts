import { operation } from '../bridge/operation.ts';

export const syncOperations = {
  /** The main process waits with automatic sync until the page is there. */
  startAutomaticSync: operation<void, void>(),
  checkSyncConnectivity: operation<void, boolean>(),
};
