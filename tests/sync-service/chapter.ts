import type { Session, User } from './users.ts';

export type OpenCall = {
  /** The texts in the path for each `{name}` of the route. */
  params: Record<string, string>;
  query: URLSearchParams;
  headers: Headers;
  /** Parsed JSON, the bytes of another content type, or undefined. */
  body: unknown;
};
export type Call = OpenCall & { user: User; session: Session };

/** Undefined becomes status 204, a `Response` stays as it is, and everything else becomes JSON. */
type Answer<Of> = (call: Of) => unknown;

/** A group of endpoints, by "METHOD /path/{name}". Those in `open` need no token. */
export type Chapter = {
  open?: Record<string, Answer<OpenCall>>;
  signedIn?: Record<string, Answer<Call>>;
  /** The error code for requests that no correct client sends. */
  malformedCode?: string;
};
