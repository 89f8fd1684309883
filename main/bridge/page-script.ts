/*
 * Builds the page's side of the bridge. `pageBridge` supplies the source text of `openBridge` with
 * the names of operations and events, and the script gets a transport when it runs. Each
 * operation's function then sends its input as JSON text and either returns the value of the
 * result or throws its error. Event payloads arrive as JSON text too and are parsed before the
 * listener gets them.
 */
import type { DesktopBridge, VelmoraDraftError } from '../../shared/bridge/desktop-bridge.ts';
import type { BridgeResult } from '../../shared/bridge/operation.ts';
import type { OperationTable } from '../../shared/bridge/operations.ts';
import type { PageBridge, PageTransport } from '../shell/desktop-shell.ts';

/** The events from the main process, by the page's function for listening to them. */
export const pageEvents = {
  onOpenNotification: 'mail:open-notification',
  onOpenMailReminderNotification: 'mail:open-reminder-notification',
  onMailReminderDue: 'mail:reminder-due',
  onAccountsChanged: 'mail:accounts-changed',
  onMailArchiveChanged: 'mail:archive-changed',
} as const satisfies { [Name in keyof DesktopBridge as Name extends `on${string}` ? Name : never]: string };

/**
 * Code that sends events takes this type, so a channel that the page has no function for doesn't
 * compile.
 */
export type PageEvent = (typeof pageEvents)[keyof typeof pageEvents];

/** The script that creates the page's `velmora` object, with a function for each operation. */
export function pageBridge(operations: OperationTable): Omit<PageBridge, 'onCall'> {
  // The values must stay in the order of the parameters that follow `transport`.
  return { script: String(openBridge), values: [Object.keys(operations), pageEvents] };
}

/** Runs inside the page, so it can't use anything defined outside it. */
export function openBridge(
  transport: PageTransport,
  names: readonly string[],
  events: Record<string, string>,
  page: object = globalThis,
): void {
  const read = (text: string | undefined) => (text === undefined ? undefined : JSON.parse(text));
  const call = (name: string) => async (input?: unknown) => {
    // `JSON.stringify(undefined)` gives undefined and not text, so a call without input sends
    // none.
    const result: BridgeResult = read(await transport.call(name, JSON.stringify(input)));
    if (result.ok) return result.value;
    if (result.code === undefined) throw new Error(result.error);
    const failure: VelmoraDraftError = {
      name: 'VelmoraDraftError',
      code: result.code,
      message: result.error,
    };
    throw failure;
  };

  const members: Record<string, unknown> = {
    setInterfaceScale(percent: number) {
      // Other values are ignored without an error. 80 becomes a zoom of 0.8, and 125 becomes 1.25.
      if (Number.isInteger(percent) && percent >= 80 && percent <= 125) transport.setZoom(percent / 100);
    },
  };
  // The page passes only a provider or an account id to these operations.
  const signIns: Record<string, [string, (input: unknown) => unknown]> = {
    connectMailOAuth: ['accountConnectMailOAuth', (provider) => ({ provider })],
    reconnectMailOAuth: ['accountReconnectMailOAuth', (accountId) => ({ accountId })],
    cancelMailOAuth: ['accountCancelMailOAuth', () => undefined],
  };
  for (const name of names) {
    const operation = call(name);
    const [member, toInput] = signIns[name] ?? [];
    // The renamed function takes the place of the plain one, so the page can't choose the other
    // members of the input.
    if (member && toInput) members[member] = (input: unknown) => operation(toInput(input));
    else members[name] = operation;
  }
  for (const [member, channel] of Object.entries(events)) {
    members[member] = (listener: (payload: unknown) => void) =>
      transport.listen(channel, (payload) => listener(read(payload)));
  }
  // The property is neither writable nor configurable, and its members are frozen. Defining it a
  // second time on the same page would throw.
  Object.defineProperty(page, 'velmora', { value: Object.freeze(members), enumerable: true });
}
