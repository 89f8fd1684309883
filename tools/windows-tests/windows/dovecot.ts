import type { Certificate } from '../../../tests/mail-servers/certificate.ts';
import type { Dovecot, startDovecot as start } from '../../../tests/mail-servers/dovecot.ts';
import { startSignInCheck } from '../../../tests/mail-servers/sign-in-check.ts';
import { ask } from './ask.ts';
import { trustedCertificate } from './certificate.ts';

// Stands in for tests/mail-servers/dovecot.ts, because the server itself runs on the Linux side.

type Started = { id: number; host: string; port: number; certificate: Certificate };

export async function startDovecot(options: Parameters<typeof start>[0]): Promise<Dovecot> {
  const certificate = options.certificate ?? (await trustedCertificate());
  // Passwords and access tokens change while the server runs, so it asks for them here.
  const users = new Map(options.users.map((user) => [user.email, user]));
  const signInCheck = await startSignInCheck(users);
  const { id, ...server } = await ask<Started>({
    startDovecot: {
      ...options,
      certificate,
      users: options.users.map(({ email, password }) => ({ email, password })),
      signInAddress: signInCheck.address,
    },
  });
  const told =
    (method: keyof Dovecot) =>
    (...values: unknown[]) =>
      ask<never>({ dovecot: id, method, values });
  const close = async () => {
    await ask({ dovecot: id, method: 'close', values: [] });
    signInCheck.close();
  };
  return {
    ...server,
    start: told('start'),
    stop: told('stop'),
    close,
    [Symbol.asyncDispose]: close,
    refusedSignIns: signInCheck.refused,
    log: told('log'),
    createFolder: told('createFolder'),
    addMessages: told('addMessages'),
    addLabelled: told('addLabelled'),
    renewUidValidity: told('renewUidValidity'),
    backUp: told('backUp'),
    restore: told('restore'),
    changeUser(user) {
      users.set(user.email, user);
    },
  };
}
