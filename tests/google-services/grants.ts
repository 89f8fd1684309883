import { randomBytes } from 'node:crypto';

const HOUR = 60 * 60 * 1000;
export const GMAIL_SCOPE = 'https://mail.google.com/';

/** What an access token was given for. */
export type Grant = { email: string; scopes: readonly string[]; expiresAt: number };

export function createGrants(now: () => number) {
  const grants = new Map<string, Grant>();
  return {
    find(accessToken: string): Grant | undefined {
      const grant = grants.get(accessToken);
      return grant && grant.expiresAt > now() ? grant : undefined;
    },
    /** A new access token to this person's mail, in the form in which the sync service lends it. */
    lendToken(email: string, { scopes = [GMAIL_SCOPE], lasts = HOUR } = {}) {
      const accessToken = `ya29.${randomBytes(32).toString('base64url')}`;
      const expiresAt = now() + lasts;
      grants.set(accessToken, { email, scopes, expiresAt });
      return { accessToken, expiresAt };
    },
    /** No token of this person works any more. */
    revokeTokens(email: string) {
      for (const [token, grant] of grants) if (grant.email === email) grants.delete(token);
    },
  };
}
export type Grants = ReturnType<typeof createGrants>;
