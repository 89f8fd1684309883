import { isRecord, unlessRefused } from '../../../shared/records.ts';
import { matches } from '../../../shared/text.ts';

export type OAuthClient = { clientId: string; clientSecret: string };

const CLIENT_ID = /^[a-z\d-]+\.apps\.googleusercontent\.com$/i;

export function isGoogleClientId(value: unknown): value is string {
  return matches(value, CLIENT_ID) && value.length <= 256;
}

/** Reads a desktop client in Google's format; undefined if it is invalid. */
export function googleDesktopCredentials(source: unknown): OAuthClient | undefined {
  if (!isRecord(source)) return undefined;
  const { clientId, clientSecret } = source;
  return isGoogleClientId(clientId) && isClientSecret(clientSecret) ? { clientId, clientSecret } : undefined;
}

/** Reads the JSON file that Google Cloud provides for a desktop client. */
export function parseGoogleDesktopClient(text: string): OAuthClient | undefined {
  const file = parseJson(text);
  if (!isRecord(file) || Object.keys(file).length !== 1 || !isRecord(file.installed)) return undefined;
  const { client_id: clientId, client_secret: clientSecret } = file.installed;
  return googleDesktopCredentials({ clientId, clientSecret });
}

/** Google applies its limits and consents per project. The number at the start of a client id identifies the project. */
export function sameGoogleOAuthProject(one: unknown, other: unknown): boolean {
  if (!isGoogleClientId(one) || !isGoogleClientId(other)) return false;
  const project = projectNumber(one);
  return (
    one.toLowerCase() === other.toLowerCase() || (project !== undefined && project === projectNumber(other))
  );
}

export function isClientSecret(value: unknown): value is string {
  return matches(value, /^[!-~]{1,512}$/);
}

export function parseJson(text: string): unknown {
  return unlessRefused(() => JSON.parse(text));
}

function projectNumber(clientId: string): string | undefined {
  return /^(\d+)[-.]/.exec(clientId)?.[1];
}
