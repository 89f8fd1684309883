/*
 * Imitates Google's sign-in page and token endpoint in memory. `openBrowser` checks the page's
 * address, lets `person` answer and sends the result to the client's loopback address; the token
 * endpoint then exchanges the code for tokens. The maps in `createSignIn` link these steps: a
 * client must be added before its sign-in, a code is stored at consent and removed at its first
 * use, and a refresh token keeps the consent for later requests. Badly formed page requests end up
 * in `malformed`, while badly formed token requests throw `MalformedRequest`.
 */
import { createHash, randomBytes } from 'node:crypto';
import { MalformedRequest } from '../stand-ins/forms.ts';
import type { Interface } from './endpoints.ts';
import { GMAIL_SCOPE, type Grants } from './grants.ts';

export const SIGN_IN_PAGE = 'https://accounts.google.com/o/oauth2/v2/auth';
const CODE_MS = 10 * 60 * 1000;
/**
 * One second short of a full hour. The token reply states it in seconds, and `grants.issue` gets
 * it as 3,599,000 milliseconds.
 */
const HOUR_SECONDS = 3599;
const SCOPES = 'https://www.googleapis.com/auth/';
export const EMAIL_SCOPE = `${SCOPES}userinfo.email`;
export const CALENDAR_LIST_SCOPE = `${SCOPES}calendar.calendarlist.readonly`;
export const READ_EVENTS_SCOPE = `${SCOPES}calendar.events.readonly`;
export const WRITE_EVENTS_SCOPE = `${SCOPES}calendar.events`;
/**
 * A request for any scope outside this list is malformed. Both `email` and its long form are
 * accepted, and `authorize` turns the first into the second.
 */
const KNOWN_SCOPES = [
  'openid',
  'email',
  EMAIL_SCOPE,
  GMAIL_SCOPE,
  CALENDAR_LIST_SCOPE,
  READ_EVENTS_SCOPE,
  WRITE_EVENTS_SCOPE,
];

type Consent = { clientId: string; email: string; scopes: string[] };
/**
 * Keeps what the page was asked with, because `takeCode` compares the exchange with it.
 * `expiresAt` is in milliseconds on the clock of `now`.
 */
type IssuedCode = Consent & { challenge: string; redirectUri: string; expiresAt: number };

/** The person at the browser. */
export type Person = {
  email: string;
  /** "leaves" closes the page without an answer. */
  answer: 'agrees' | 'refuses' | 'leaves';
  /** The permissions that the person deselects on Google's page. */
  withheld: string[];
};

type Dependencies = {
  now: () => number;
  grants: Grants;
  person: Person;
  /** Collects requests that no correct client sends. */
  malformed: string[];
};

/** Handles sign-ins in the browser and issues tokens. */
export function createSignIn({ now, grants, person, malformed }: Dependencies) {
  // Maps each client's ID to its secret.
  const clients = new Map<string, string>();
  const codes = new Map<string, IssuedCode>();
  // The consent includes the client's ID, so that another client can't use the token.
  const refreshTokens = new Map<string, Consent>();

  /** Returns the parameters for the redirect, or undefined if Google shows an error instead. */
  function authorize(query: URLSearchParams): URLSearchParams | undefined {
    const problem = authorizationProblem(query, clients);
    if (problem) {
      malformed.push(`sign-in page: ${problem}`);
      return undefined;
    }
    // The state goes back with a refusal as well as with a code, so the client can match either to
    // its request.
    const state = query.get('state') ?? '';
    if (person.answer === 'refuses') return new URLSearchParams({ error: 'access_denied', state });
    // Names are compared as the client wrote them, before `email` gets its long form. To withhold
    // a scope, `withheld` must therefore hold the requested spelling.
    const asked = (query.get('scope') ?? '').split(' ').filter((scope) => !person.withheld.includes(scope));
    const scopes = asked.map((scope) => (scope === 'email' ? EMAIL_SCOPE : scope));
    const code = `4/${randomBytes(32).toString('base64url')}`;
    codes.set(code, {
      clientId: query.get('client_id') ?? '',
      email: person.email,
      scopes,
      challenge: query.get('code_challenge') ?? '',
      redirectUri: query.get('redirect_uri') ?? '',
      expiresAt: now() + CODE_MS,
    });
    return new URLSearchParams({ state, code, scope: scopes.join(' '), prompt: 'consent' });
  }

  /** A code works only once, even if the attempt fails. */
  function takeCode(form: URLSearchParams): Consent | undefined {
    const code = form.get('code') ?? '';
    const issued = codes.get(code);
    // Deleted before the checks below, so a wrong verifier, client or address costs the code too.
    codes.delete(code);
    const challenge = createHash('sha256').update(form.get('code_verifier') ?? '');
    // The hash of the verifier must equal the challenge from the page. For an unknown code
    // `issued` is undefined, the first comparison fails and the others aren't reached. At exactly
    // 10 minutes a code has already expired.
    const isRight =
      issued?.challenge === challenge.digest('base64url') &&
      issued.clientId === form.get('client_id') &&
      issued.redirectUri === form.get('redirect_uri') &&
      issued.expiresAt > now();
    return isRight ? issued : undefined;
  }

  function giveTokens(form: URLSearchParams): Response {
    const clientId = form.get('client_id') ?? '';
    const secret = clients.get(clientId);
    // The client is checked before the code is taken, so a wrong secret doesn't use up a code.
    if (secret === undefined || secret !== form.get('client_secret')) return denied(401, 'invalid_client');
    const isFirst = form.get('grant_type') === 'authorization_code';
    const refreshToken = isFirst ? randomBytes(48).toString('base64url') : (form.get('refresh_token') ?? '');
    const consent = isFirst ? takeCode(form) : refreshTokens.get(refreshToken);
    // Covers both a missing consent, where the left side is undefined, and a consent given to
    // another client.
    if (consent?.clientId !== clientId) return denied(400, 'invalid_grant');
    const { email, scopes } = consent;
    // Registers the new token after a code. After a refresh it stores the same consent under the
    // same token again.
    refreshTokens.set(refreshToken, { clientId, email, scopes });
    const { accessToken } = grants.issue({ clientId, email, scopes }, HOUR_SECONDS * 1000);
    return Response.json({
      access_token: accessToken,
      expires_in: HOUR_SECONDS,
      token_type: 'Bearer',
      scope: scopes.join(' '),
      // A refresh returns no new refresh token.
      ...(isFirst && { refresh_token: refreshToken }),
    });
  }

  const tokenEndpoint: Interface = {
    base: 'https://oauth2.googleapis.com',
    routes: ['POST /token'],
    routeOf: (method, path) => (`${method} ${path}` === 'POST /token' ? 'POST /token' : undefined),
    async answer({ method, url, headers }, body) {
      if (method !== 'POST' || !url.endsWith('/token')) throw new MalformedRequest('no such endpoint');
      const isForm = headers.get('content-type')?.startsWith('application/x-www-form-urlencoded');
      // A body of another content type counts as an empty form and is reported as "a form of
      // nothing".
      const form = new URLSearchParams(isForm ? String(body) : '');
      // Sorting makes the order of the fields irrelevant, while a missing, additional or repeated
      // field changes the text and fails the comparison.
      const names = [...form.keys()].sort().join(' ');
      const expected = {
        authorization_code: 'client_id client_secret code code_verifier grant_type redirect_uri',
        refresh_token: 'client_id client_secret grant_type refresh_token',
      };
      // Any other grant type is held against the fields of a code exchange.
      const type = form.get('grant_type') === 'refresh_token' ? 'refresh_token' : 'authorization_code';
      if (names !== expected[type]) throw new MalformedRequest(`a form of ${names || 'nothing'}`);
      return giveTokens(form);
    },
  };

  return {
    tokenEndpoint,

    /** Adds a client of the desktop type in a project of its own. */
    addClient(project: number) {
      // Project 7001 gets the ID `7001-x.apps.googleusercontent.com`. Adding the same project
      // again replaces its secret, so the client returned earlier is then refused.
      const client = {
        clientId: `${project}-x.apps.googleusercontent.com`,
        clientSecret: `GOCSPX-${randomBytes(21).toString('base64url')}`,
      };
      clients.set(client.clientId, client.clientSecret);
      return client;
    },

    /**
     * Opens an address as the system does: `person` answers the page, and the redirect really goes to the loopback address.
     */
    async openBrowser(address: string): Promise<void> {
      const { origin, pathname, searchParams } = new URL(address);
      // An address other than the sign-in page throws at once and isn't recorded in `malformed`.
      if (`${origin}${pathname}` !== SIGN_IN_PAGE) {
        throw new Error(`Google has no sign-in page at ${origin}${pathname}`);
      }
      // If the person leaves, the request isn't even checked, and the client hears nothing.
      const answer = person.answer === 'leaves' ? undefined : authorize(searchParams);
      if (answer) await fetch(`${searchParams.get('redirect_uri')}/?${answer}`);
    },

    /** Revokes all access, as the person can in the settings of the Google account. A new sign-in is needed. */
    revokeAccess(email: string) {
      grants.revokeTokens(email);
      // Both kinds of token must go, or a refresh could still obtain a new access token. A map
      // allows deleting entries while it is iterated.
      for (const [token, consent] of refreshTokens) if (consent.email === email) refreshTokens.delete(token);
    },
  };
}

/**
 * Returns the name of the first parameter that is wrong, or an empty string if the request is
 * correct.
 */
function authorizationProblem(query: URLSearchParams, clients: ReadonlyMap<string, string>): string {
  // A parameter that is missing or given twice reads as empty, which fails each rule that requires
  // a value.
  const value = (name: string) => (query.getAll(name).length === 1 ? (query.get(name) ?? '') : '');
  // 32 bytes in base64url without padding make 43 characters.
  const random = /^[\w-]{43}$/;
  const scopes = value('scope').split(' ');
  // The keys double as the list of permitted parameters, so a new parameter needs a rule here.
  // `login_hint` is optional, but goes only with the Gmail scope.
  const rules: Record<string, boolean> = {
    client_id: clients.has(value('client_id')),
    response_type: value('response_type') === 'code',
    redirect_uri: /^http:\/\/127\.0\.0\.1:\d+$/.test(value('redirect_uri')),
    scope: scopes.every((scope) => KNOWN_SCOPES.includes(scope)),
    state: random.test(value('state')),
    code_challenge: random.test(value('code_challenge')),
    code_challenge_method: value('code_challenge_method') === 'S256',
    access_type: value('access_type') === 'offline',
    prompt: value('prompt') === 'consent select_account',
    login_hint: !query.has('login_hint') || scopes.includes(GMAIL_SCOPE),
  };
  // A parameter without a rule is reported before any rule that fails.
  const known = [...query.keys()].find((name) => !Object.hasOwn(rules, name));
  return known ?? Object.keys(rules).find((name) => !rules[name]) ?? '';
}

const denied = (status: number, error: string) =>
  Response.json({ error, error_description: error }, { status });
