import type { Shape } from './field-mask.ts';

/** Some endpoints of one interface, by "METHOD /path/{name}" below its base. */
export type Chapter<Context> = {
  base: string;
  /** The access token must have been given for one of these. */
  scopes: readonly string[];
  endpoints: Record<string, Endpoint<Context>>;
};
export type Endpoint<Context> = {
  /** What it costs of the person's quota. */
  units?: number;
  /** In place of those of the whole interface. */
  scopes?: readonly string[];
  /** Query parameters that it knows besides `fields`. */
  parameters?: readonly string[];
  /** Those among them, or `fields`, that every client sends. */
  needs?: readonly string[];
  /** All that its reply can hold; absent when there is no reply. */
  reply?: Shape;
  answer: (call: Call & Context) => unknown;
};
export type Call = {
  /** The text that stands in the path for `{name}` of the route. */
  params: Record<string, string>;
  query: URLSearchParams;
  headers: Headers;
  body: unknown;
};
