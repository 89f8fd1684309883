import { randomBytes } from 'node:crypto';

const HOUR = 60 * 60 * 1000;

/** The access tokens that open one mailbox, each for a while. */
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
    /** None of those issued so far is good any more. */
    revoke: () => ends.clear(),
  };
}
export type AccessTokens = ReturnType<typeof createAccessTokens>;
