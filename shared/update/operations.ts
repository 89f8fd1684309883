import { operation } from '../bridge/operation.ts';

export type UpdateStatus = { version: string; enabled: boolean; error?: string };
export type UpdateOffer = { version: string; notes: string };

export const updateOperations = {
  getUpdateStatus: operation<void, UpdateStatus>(),
  /** Null if the running version is the newest. */
  checkForUpdate: operation<void, UpdateOffer | null>(),
  /** The input is the version that the user confirmed. The program then quits. */
  installUpdate: operation<string, void>(),
};
