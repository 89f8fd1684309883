import { randomBytes } from 'node:crypto';

const HOUR = 60 * 60 * 1000;
export const GMAIL_SCOPE = 'https://mail.google.com/';

/** What an access token was given for. */
export type Grant = {
  email: string;
  scopes: readonly string[];
  expiresAt: number;
  /** The program's own client that it was given to. The sync service lends tokens of a client that nobody else has. */
  clientId?: string;
};

export function createGrants(now: () => number) {
  const grants = new Map<string, Grant>();
  const store = {
    find(accessToken: string): Grant | undefined {
      const grant = grants.get(accessToken);
      return grant && grant.expiresAt > now() ? grant : undefined;
    },
    issue(grant: Omit<Grant, 'expiresAt'>, lasts = HOUR) {
      const accessToken = `ya29.${randomBytes(32).toString('base64url')}`;
      const expiresAt = now() + lasts;
      grants.set(accessToken, { ...grant, expiresAt });
      return { accessToken, expiresAt };
    },
    /** A new access token to this person's mail, in the form in which the sync service lends it. */
    lendToken: (email: string, { scopes = [GMAIL_SCOPE], lasts = HOUR } = {}) =>
      store.issue({ email, scopes }, lasts),
    /** No access token of this person works any more. New ones can be had. */
    revokeTokens(email: string) {
      for (const [token, grant] of grants) if (grant.email === email) grants.delete(token);
    },
  };
  return store;
}
export type Grants = ReturnType<typeof createGrants>;
