import type { MailAccount, PasswordAccount } from '../shared/accounts/account.ts';

type Server = { host: string; port: number };

/** Returns the account of a person on a test server, as the program stores it. */
export function testAccount(
  { email, password }: { email: string; password: string },
  imap: Server,
  smtp: Server = imap,
): PasswordAccount {
  const config = ({ host, port }: Server) => ({ host, port, secure: true });
  const identity = { id: 'anna', provider: 'custom', email, displayName: 'Анна' } as const;
  return { ...identity, username: email, password, imap: config(imap), smtp: config(smtp) };
}

/** Returns the same mailbox at Yandex, connected through the sync service for all of its owner's devices. */
export function connectedAccount(
  { password, ...account }: PasswordAccount,
  connection: { id: string; ownerId: string },
): MailAccount {
  const cloudConnection = { ...connection, status: 'connected', revision: 1 } as const;
  return { ...account, provider: 'yandex', oauth: { clientId: 'service' }, cloudConnection };
}
