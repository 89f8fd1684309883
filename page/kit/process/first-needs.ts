import type { DesktopBridge } from '../../../shared/bridge/desktop-bridge.ts';
import type { MailListQuery } from '../../../shared/mail/listing.ts';

/*
 * Requests the data of the first list while the program's code is still loading. The built page runs this file before
 * all others.
 */

/** Every start begins with the stored letters of all inboxes. */
const FIRST_LIST: MailListQuery = {
  folder: 'INBOX',
  filters: {},
  methodEpochs: {},
  cacheOnly: true,
  cursor: {},
  inboxStatus: true,
};

let hasChanged = false;
const stopListening = window.velmora?.onAccountsChanged(() => {
  hasChanged = true;
});
const first: Partial<ReturnType<typeof ask>> = window.velmora ? ask(window.velmora) : {};

// Without its font, the list would be laid out twice.
void document.fonts.load('1em "Inter Variable"', 'Aя');

function ask(bridge: DesktopBridge) {
  const state = bridge.getState();
  // Waits for the open profile, because a second request would ask for the keyring's password again.
  const list = state.then(() => bridge.listMessages(FIRST_LIST));
  // Marks the rejections as handled. `takeFirstState` and `takeFirstList` pass them on.
  state.catch(() => {});
  list.catch(() => {});
  return { state, list };
}

/** Returns the first answer once, and only if nothing has changed since the request. */
export function takeFirstState() {
  const state = hasChanged ? undefined : first.state;
  delete first.state;
  stopListening?.();
  return state;
}

/** Returns the stored letters once, if the query is the same and nothing has changed since. */
export function takeFirstList(query: MailListQuery) {
  if (!query.cacheOnly) return undefined;
  // The accounts weren't known yet at the first request, and their epochs don't change the answer.
  const isSame = JSON.stringify({ ...query, methodEpochs: {} }) === JSON.stringify(FIRST_LIST);
  const list = isSame && !hasChanged ? first.list : undefined;
  delete first.list;
  return list;
}
