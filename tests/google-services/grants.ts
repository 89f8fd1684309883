import { randomBytes } from 'node:crypto';

const HOUR = 60 * 60 * 1000;
export const GMAIL_SCOPE = 'https://mail.google.com/';

/** The owner and the scopes of an access token. */
export type Grant = {
  email: string;
  scopes: readonly string[];
  expiresAt: number;
  /** The client that received the token. Undefined for tokens from the sync service, whose client no other program has. */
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
    /** Issues a new access token for this person's mail, in the form in which the sync service hands it out. */
    lendToken: (email: string, { scopes = [GMAIL_SCOPE], lasts = HOUR } = {}) =>
      store.issue({ email, scopes }, lasts),
    /** Revokes the person's access tokens. New ones can be requested. */
    revokeTokens(email: string) {
      for (const [token, grant] of grants) if (grant.email === email) grants.delete(token);
    },
  };
  return store;
}
export type Grants = ReturnType<typeof createGrants>;
