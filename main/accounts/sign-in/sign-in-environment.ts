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

/** The process environment, including the sign-in clients of this build and this user. */
export type MailOAuthEnvironment = Record<string, string | undefined>;

/** Decrypts a secret that is protected for this user; undefined if that fails. Input and result are texts. */
type UnprotectSecret = (sealedBase64: string) => Promise<string | undefined>;

type Sources = {
  /** The clients included in the build. */
  build: JsonRecord | undefined;
  /** The user's own file, with a Gmail client that the user has registered. */
  user: JsonRecord | undefined;
  environment: MailOAuthEnvironment;
  unprotectSecret?: UnprotectSecret;
};

/** The version (1) and provider id at the start of every secret protected by Windows. */
const PROTECTED_HEADER = Buffer.from('01000000d08c9ddf0115d1118c7a00c04fc297eb', 'hex');

/** Reads sign-in clients from a file. A missing or unreadable file is ignored. */
export async function readSignInClients(path: string): Promise<JsonRecord | undefined> {
  const value = parseJson(await readFile(path, 'utf8').catch(() => ''));
  return isRecord(value) ? value : undefined;
}

/** Determines the available sign-in clients, once at start-up. */
export async function readMailOAuthEnvironment(sources: Sources): Promise<MailOAuthEnvironment> {
  const { environment, build, user } = sources;
  const userGmail = googleDesktopCredentials(user?.gmail);
  if (!build && !userGmail) return environment;

  const resolved = { ...environment };
  const buildGmail = googleDesktopCredentials(build?.gmail);
  const ownGmail = environmentClient(environment, 'VELMORA_GMAIL');
  const gmail = ownGmail ?? userGmail ?? buildGmail;
  // Id and secret must come from the same source, so a variable that is set alone is overwritten.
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

/** The Gmail client id of the build, for features that must not use the same Google project. */
export function buildGmailClientId(build: JsonRecord | undefined): string | undefined {
  return googleDesktopCredentials(build?.gmail)?.clientId;
}

export function validYandexClientId(value: unknown): value is string {
  return matches(value, /^[\w.-]{1,256}$/);
}

/** The build's Yandex client, if its encrypted secret is complete and in canonical base64. */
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

/** Without its secret the client can still sign in, but only until the access token expires. */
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
