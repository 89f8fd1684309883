export type Credentials = { user: string; pass: string } | { user: string; accessToken: string };

/** Timeouts in milliseconds. */
export const SERVER_PATIENCE = {
  connectionTimeout: 20_000,
  greetingTimeout: 20_000,
  /** For silence. */
  socketTimeout: 60_000,
  /** For responses without progress. */
  progressTimeout: 120_000,
};
type ServerPatience = typeof SERVER_PATIENCE;
export type ImapSettings = ServerPatience & { host: string; port: number; auth: Credentials };
