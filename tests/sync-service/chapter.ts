import type { Session, User } from './users.ts';

export type OpenCall = {
  /** The text that stands in the path for `{name}` of the route. */
  params: Record<string, string>;
  query: URLSearchParams;
  headers: Headers;
  /** Parsed JSON, the bytes of another content type, or nothing. */
  body: unknown;
};
export type Call = OpenCall & { user: User; session: Session };

/** Nothing for 204, a `Response` as it is, and everything else as JSON. */
type Answer<Of> = (call: Of) => unknown;

/** Some endpoints of the service, by "METHOD /path/{name}". Those in `open` are asked without a token. */
export type Chapter = {
  open?: Record<string, Answer<OpenCall>>;
  signedIn?: Record<string, Answer<Call>>;
  /** What is answered to a request that no correct client sends. */
  malformedCode?: string;
};
