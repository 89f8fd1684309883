import { readFile } from 'node:fs/promises';
import { isRecord, type JsonRecord } from '../../../shared/records.ts';
import { matches } from '../../../shared/text.ts';
import {
  googleDesktopCredentials,
  isClientSecret,
  type OAuthClient,
  parseJson,
  sameGoogleOAuthProject,
} from './google-client.ts';

/** The process environment with the sign-in clients of this build and this user filled in. */
export type MailOAuthEnvironment = Record<string, string | undefined>;

/** Opens a secret that the desktop sealed for this user; undefined where it cannot. Takes and gives text. */
type UnprotectSecret = (sealedBase64: string) => Promise<string | undefined>;

type Sources = {
  /** The build's own clients. */
  build: JsonRecord | undefined;
  /** With a Gmail client that the user registered. */
  user: JsonRecord | undefined;
  environment: MailOAuthEnvironment;
  unprotectSecret?: UnprotectSecret;
};

/** Version 1 and the provider id that begin every secret sealed by the Windows data protection. */
const PROTECTED_HEADER = Buffer.from('01000000d08c9ddf0115d1118c7a00c04fc297eb', 'hex');

/** Sign-in clients from a file. One that is missing or cannot be read does not count. */
export async function readSignInClients(path: string): Promise<JsonRecord | undefined> {
  const value = parseJson(await readFile(path, 'utf8').catch(() => ''));
  return isRecord(value) ? value : undefined;
}

/** Decides once, at start-up, which sign-in clients this program has. */
export async function readMailOAuthEnvironment(sources: Sources): Promise<MailOAuthEnvironment> {
  const { environment, build, user } = sources;
  const userGmail = googleDesktopCredentials(user?.gmail);
  if (!build && !userGmail) return environment;

  const resolved = { ...environment };
  const buildGmail = googleDesktopCredentials(build?.gmail);
  const ownGmail = environmentClient(environment, 'VELMORA_GMAIL');
  const gmail = ownGmail ?? userGmail ?? buildGmail;
  // Id and secret always come from one source, so a lone variable is overwritten.
  if (gmail && !ownGmail) setClient(resolved, 'VELMORA_GMAIL', gmail);

  const buildCalendar = googleDesktopCredentials(build?.googleCalendar);
  const calendarId = textOf(environment.VELMORA_GOOGLE_CALENDAR_CLIENT_ID) || buildCalendar?.clientId;
  if ([gmail, buildGmail].some((client) => sameGoogleOAuthProject(client?.clientId, calendarId))) {
    delete resolved.VELMORA_GOOGLE_CALENDAR_CLIENT_ID;
    delete resolved.VELMORA_GOOGLE_CALENDAR_CLIENT_SECRET;
  } else if (
    buildCalendar &&
    !textOf(environment.VELMORA_GOOGLE_CALENDAR_CLIENT_ID) &&
    !textOf(environment.VELMORA_GOOGLE_CALENDAR_CLIENT_SECRET)
  ) {
    setClient(resolved, 'VELMORA_GOOGLE_CALENDAR', buildCalendar);
  }

  if (isRecord(build?.yandex)) await addYandexClient(resolved, build.yandex, sources.unprotectSecret);
  return resolved;
}

/** The build's Gmail client id, for whoever must not use the same Google project. */
export function buildGmailClientId(build: JsonRecord | undefined): string | undefined {
  return googleDesktopCredentials(build?.gmail)?.clientId;
}

export function validYandexClientId(value: unknown): value is string {
  return matches(value, /^[\w.-]{1,256}$/);
}

/** The build's Yandex client when its secret is a whole sealed secret in canonical base64. */
function encryptedYandexCredentials(
  source: JsonRecord,
): { clientId: string; encryptedClientSecret: string } | undefined {
  const { clientId, encryptedClientSecret } = source;
  if (!validYandexClientId(clientId)) return undefined;
  if (typeof encryptedClientSecret !== 'string' || encryptedClientSecret.length > 4096) return undefined;
  const sealed = Buffer.from(encryptedClientSecret, 'base64');
  const whole =
    sealed.length >= 64 &&
    sealed.toString('base64') === encryptedClientSecret &&
    sealed.subarray(0, PROTECTED_HEADER.length).equals(PROTECTED_HEADER);
  return whole ? { clientId, encryptedClientSecret } : undefined;
}

/** Without its secret the client still signs in, but each sign-in lasts only as long as its access token. */
async function addYandexClient(
  resolved: MailOAuthEnvironment,
  source: JsonRecord,
  unprotectSecret: UnprotectSecret | undefined,
): Promise<void> {
  const { clientId } = source;
  const ownId = textOf(resolved.VELMORA_YANDEX_CLIENT_ID);
  if (!validYandexClientId(clientId) || textOf(resolved.VELMORA_YANDEX_CLIENT_SECRET)) return;
  if (ownId && ownId !== clientId) return;
  resolved.VELMORA_YANDEX_CLIENT_ID = clientId;
  const sealed = encryptedYandexCredentials(source);
  if (!sealed || !unprotectSecret) return;
  const secret = await unprotectSecret(sealed.encryptedClientSecret).catch(() => undefined);
  if (isClientSecret(secret)) resolved.VELMORA_YANDEX_CLIENT_SECRET = secret;
}

function environmentClient(environment: MailOAuthEnvironment, prefix: string): OAuthClient | undefined {
  return googleDesktopCredentials({
    clientId: textOf(environment[`${prefix}_CLIENT_ID`]),
    clientSecret: textOf(environment[`${prefix}_CLIENT_SECRET`]),
  });
}

function setClient(environment: MailOAuthEnvironment, prefix: string, client: OAuthClient): void {
  environment[`${prefix}_CLIENT_ID`] = client.clientId;
  environment[`${prefix}_CLIENT_SECRET`] = client.clientSecret;
}

function textOf(value: string | undefined): string {
  return value?.trim() ?? '';
}
