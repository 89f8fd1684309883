import type { MailAccount } from '../../shared/accounts/account.ts';
import { UserError } from '../../shared/user-error.ts';

/** A person's mail servers, for signing in only. Any password opens a mailbox without a password here. */
export function createMailDoors(passwords: Record<string, string> = {}) {
  const doors = {
    /** The passwords by address. */
    passwords,
    isSilent: false,
    /** The refused passwords, in the order of the attempts. */
    refused: [] as string[],
    async testConnection({ email, password = '' }: MailAccount): Promise<{ ok: true }> {
      const opens = passwords[email] === undefined || passwords[email] === password;
      if (opens && !doors.isSilent) return { ok: true };
      if (!doors.isSilent) doors.refused.push(password);
      const failure = new UserError('IMAP: нет доступа.', { code: 'MAIL_CONNECTION_CHECK' });
      throw Object.assign(failure, { protocol: 'IMAP', authenticationFailed: !doors.isSilent });
    },
  };
  return doors;
}
export type MailDoors = ReturnType<typeof createMailDoors>;
