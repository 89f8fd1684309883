/*
 * Plays the main process for page tests. The bridge answers the few operations needed to start and
 * show one inbox, takes overrides from the test, and leaves the rest pending. A test can render
 * the page on it or use openSharedDocument to start a workspace without any interface. The until
 * helper then waits for the state to settle, within a limited number of turns.
 */
import type { PublicMailAccount } from '../../shared/accounts/account.ts';
import type { DesktopBridge } from '../../shared/bridge/desktop-bridge.ts';
import type { FormattedMessage } from '../../shared/mail/document.ts';
import type { MessageSummary } from '../../shared/mail/message.ts';
import { createWorkspace } from '../app/create-workspace.ts';
import { startWorkspace } from '../app/start-workspace.ts';
import type { Workspace } from '../workspace/workspace.ts';
import { initialStateSnapshot } from '../workspace/workspace-state.ts';
import { listedMessage } from './listed-message.ts';

export const testAccount: PublicMailAccount = {
  id: 'a',
  provider: 'custom',
  email: 'anna@example.test',
  displayName: 'Анна Белова',
};

/**
 * Stands in for an event subscription: it accepts the listener, never calls it, and returns an
 * unsubscribe function that does nothing.
 */
const ignore = () => () => {};
/**
 * The promise never settles, so a caller stays in its waiting state instead of failing.
 */
const unanswered = () => new Promise(() => {});

/** A main process with one inbox. All other operations stay unanswered unless the test adds them. */
export function scriptedBridge(
  messages: MessageSummary[],
  served: Partial<DesktopBridge> = {},
): DesktopBridge {
  const known: Partial<DesktopBridge> = {
    setInterfaceScale: () => {},
    onOpenNotification: ignore,
    onOpenMailReminderNotification: ignore,
    onMailReminderDue: ignore,
    onAccountsChanged: ignore,
    onMailArchiveChanged: ignore,
    getState: async () => ({ ...initialStateSnapshot, accounts: [testAccount] }),
    // A cache-only request gets an empty list with no checked scopes, so the letters arrive only
    // with the server request. The unread count comes from the same messages: two unread out of
    // three give { a: 2 }.
    listMessages: async ({ cacheOnly }) => ({
      messages: cacheOnly ? [] : messages,
      errors: [],
      hasMore: false,
      nextCursor: { a: null },
      inboxUnread: { a: messages.filter(({ read }) => !read).length },
      restartedScopes: [],
      checkedScopes: cacheOnly ? [] : ['a'],
      cachedScopes: [],
      offlineAccounts: [],
    }),
    readMessage: async (reference) => wholeMessage(reference.uid),
    startAutomaticSync: async () => {},
    retryMailArchive: async () => {},
    ...served,
  };
  // A name with no value, even one the test set to undefined, yields a function whose promise
  // stays pending. That includes "then", so awaiting the bridge itself would hang.
  return new Proxy(known as DesktopBridge, { get: (own, name) => Reflect.get(own, name) ?? unanswered });
}

/**
 * Builds on the same uid as the listed letter, so the id, subject and date agree with its row. It
 * is marked as read, whatever the list says.
 */
export function wholeMessage(uid: number): FormattedMessage {
  return {
    ...listedMessage(uid, { read: true }),
    text: `Письмо ${uid} целиком`,
    replyTo: [],
    inReplyTo: '',
    references: [],
    attachments: [],
  };
}

/** Starts a workspace with this bridge and waits for its list. */
export async function openSharedDocument(
  bridge: DesktopBridge,
): Promise<{ workspace: Workspace; end: () => void }> {
  window.velmora = bridge;
  const workspace = createWorkspace();
  const end = startWorkspace(workspace);
  // Both flags are checked because the list may still be loading after the start itself is over.
  await until(() => !workspace.get().starting && !workspace.get().feed.loading);
  return { workspace, end };
}

/** Lets pending tasks run until `done` returns true. */
export async function until(done: () => boolean): Promise<void> {
  // Each turn is a timer task, so promise callbacks and timers that are already due can run
  // between checks. A condition that holds at the start costs no turn.
  for (let turn = 0; turn < 200 && !done(); turn += 1) await new Promise((resolve) => setTimeout(resolve));
  // Checks once more, since the last turn may have been the one that fulfilled it.
  if (!done()) throw new Error('It never happened.');
}
