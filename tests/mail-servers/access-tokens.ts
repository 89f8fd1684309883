import { randomBytes } from 'node:crypto';

const HOUR = 60 * 60 * 1000;

/** The access tokens for one mailbox, each valid for a limited time. */
export function createAccessTokens() {
  const ends = new Map<string, number>();
  return {
    issue(lasts = HOUR) {
      const accessToken = randomBytes(32).toString('base64url');
      const expiresAt = Date.now() + lasts;
      ends.set(accessToken, expiresAt);
      return { accessToken, expiresAt };
    },
    accept: (token: string) => (ends.get(token) ?? 0) > Date.now(),
    /** Makes all tokens issued so far invalid. */
    revoke: () => ends.clear(),
  };
}
export type AccessTokens = ReturnType<typeof createAccessTokens>;
