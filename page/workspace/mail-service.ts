/*
 * Gives the list and the reader one set of mail operations, typed as a part of the desktop bridge,
 * so another object of the same shape can take its place. Each call looks the bridge up anew, so
 * loading this module doesn't require one.
 */
import type { DesktopBridge } from '../../shared/bridge/desktop-bridge.ts';
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import { takeFirstList } from '../kit/process/first-needs.ts';

/** The operations behind the list and the reader. In the demo, sample mail answers them. */
export type MailService = Pick<
  DesktopBridge,
  'listMessages' | 'readMessage' | 'updateMessage' | 'moveMessage' | 'batchMessages' | 'listFolders'
>;

export const desktopMail: MailService = {
  // A list that takeFirstList supplies is used first. The bridge is asked only when that gives
  // null or undefined.
  listMessages: (query) => takeFirstList(query) ?? requireDesktopBridge().listMessages(query),
  readMessage: (message) => requireDesktopBridge().readMessage(message),
  updateMessage: (change) => requireDesktopBridge().updateMessage(change),
  moveMessage: (move) => requireDesktopBridge().moveMessage(move),
  batchMessages: (actions) => requireDesktopBridge().batchMessages(actions),
  listFolders: (accountId) => requireDesktopBridge().listFolders(accountId),
};
