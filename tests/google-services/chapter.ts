import type { Shape } from './field-mask.ts';

/** A group of endpoints of one API, by "METHOD /path/{name}" below its base address. */
export type Chapter<Context> = {
  base: string;
  /** The access token needs one of these scopes. */
  scopes: readonly string[];
  endpoints: Record<string, Endpoint<Context>>;
};
export type Endpoint<Context> = {
  /** The cost in units of the person's quota. */
  units?: number;
  /** Replaces the scopes of the whole group. */
  scopes?: readonly string[];
  /** The accepted query parameters besides `fields`. */
  parameters?: readonly string[];
  /** The query parameters that every correct client sends. */
  needs?: readonly string[];
  /** All possible members of the reply; undefined if there is no reply. */
  reply?: Shape;
  answer: (call: Call & Context) => unknown;
};
export type Call = {
  /** The texts in the path for each `{name}` of the route. */
  params: Record<string, string>;
  query: URLSearchParams;
  headers: Headers;
  body: unknown;
};
