import type { DesktopBridge } from '../../shared/bridge/desktop-bridge.ts';
import type { MailListQuery } from '../../shared/mail/listing.ts';

/*
 * What the first list needs, asked for while the program is still being read: the built page runs this file by itself,
 * before all others.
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

// A list that finds its typeface missing is first laid out in another one.
void document.fonts.load('1em "Inter Variable"', 'Aя');

function ask(bridge: DesktopBridge) {
  const state = bridge.getState();
  // Only then is the profile open: a locked one must not ask for its password twice.
  const list = state.then(() => bridge.listMessages(FIRST_LIST));
  // Whoever takes them learns why they failed.
  state.catch(() => {});
  list.catch(() => {});
  return { state, list };
}

/** The answer to the first question for the state, given once, and only if nothing has changed since it was asked. */
export function takeFirstState() {
  const state = hasChanged ? undefined : first.state;
  delete first.state;
  stopListening?.();
  return state;
}

/** The stored letters, given once, if they are those that the first question was for and nothing has changed since. */
export function takeFirstList(query: MailListQuery) {
  if (!query.cacheOnly) return undefined;
  const isSame = JSON.stringify(query) === JSON.stringify(FIRST_LIST);
  const list = isSame && !hasChanged ? first.list : undefined;
  delete first.list;
  return list;
}
