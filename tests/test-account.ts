import type { PasswordAccount } from '../shared/accounts/account.ts';

type Server = { host: string; port: number };

/** The account of a person on a test server, as the program would store it. */
export function testAccount(
  { email, password }: { email: string; password: string },
  imap: Server,
  smtp: Server = imap,
): PasswordAccount {
  const config = ({ host, port }: Server) => ({ host, port, secure: true });
  const identity = { id: 'anna', provider: 'custom', email, displayName: 'Анна' } as const;
  return { ...identity, username: email, password, imap: config(imap), smtp: config(smtp) };
}
