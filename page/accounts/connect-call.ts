import type { AddAccountInput, ConnectMicrosoftInput } from '../../shared/accounts/operations.ts';
import type { BrowserSignInProvider } from '../../shared/accounts/presets.ts';
import type { ConnectCloudMailboxInput, ConnectManagedImapInput } from '../../shared/connected/operations.ts';
import { requireDesktopBridge } from '../kit/process/bridge.ts';

export type ConnectCall =
  | { operation: 'connectCloudMailbox'; input: ConnectCloudMailboxInput }
  | { operation: 'connectManagedImapMailbox'; input: ConnectManagedImapInput }
  | { operation: 'connectMicrosoft'; input: ConnectMicrosoftInput }
  | { operation: 'accountConnectMailOAuth'; input: BrowserSignInProvider }
  | { operation: 'addAccount'; input: AddAccountInput };

export async function connectMailbox({ operation, input }: ConnectCall): Promise<void> {
  // TypeScript can't see that the operation and its input belong together.
  const connect = requireDesktopBridge()[operation] as (input: unknown) => Promise<unknown>;
  await connect(input);
}
