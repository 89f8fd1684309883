import { readFile } from 'node:fs/promises';
import {
  googleDesktopCredentials,
  sameGoogleOAuthProject,
} from '../../main/accounts/sign-in/google-client.ts';
import { validYandexClientId } from '../../main/accounts/sign-in/sign-in-environment.ts';
import { isReleaseFolder } from '../../main/notices/release-poll.ts';
import { validateSyncOrigin } from '../../main/sync/service/sync-origin.ts';
import { feedConfiguration } from '../../main/update/update-feed.ts';
import { isRecord, type JsonRecord } from '../../shared/records.ts';
import { errorCode } from '../../shared/user-error.ts';

type Setting = { name: string; without: string; isRight: (value: unknown, signIn: JsonRecord) => unknown };

const SETTINGS: Setting[] = [
  {
    name: 'syncService',
    without: 'no synchronization between computers and no mailboxes on all devices',
    isRight: (value) => validateSyncOrigin(value ?? null),
  },
  { name: 'releaseNotes', without: 'no notices of new versions', isRight: isReleaseFolder },
  {
    name: 'signIn.gmail',
    without: 'Gmail only with an application password',
    isRight: googleDesktopCredentials,
  },
  {
    name: 'signIn.yandex',
    without: 'Yandex only with an application password',
    isRight: (value) => isRecord(value) && validYandexClientId(value.clientId),
  },
  {
    name: 'signIn.googleCalendar',
    without: 'Google Calendar only with a client that the user brings',
    isRight: (value, { gmail }) =>
      googleDesktopCredentials(value) &&
      !sameGoogleOAuthProject(
        googleDesktopCredentials(value)?.clientId,
        googleDesktopCredentials(gmail)?.clientId,
      ),
  },
  { name: 'updates', without: 'no updates by itself on Windows', isRight: feedConfiguration },
];

/** Returns the features that a build with this file will lack, one line each. Throws if the file has an error. */
export async function missingFromBuild(file: string): Promise<string[]> {
  const text = await readFile(file, 'utf8').catch((error: unknown) => {
    if (errorCode(error) === 'ENOENT') return '{}';
    throw error;
  });
  const settings: unknown = JSON.parse(text);
  if (!isRecord(settings)) throw new Error(`${file} must hold one JSON object.`);
  const signIn = isRecord(settings.signIn) ? settings.signIn : {};
  const given = new Map<string, unknown>([
    ...Object.entries(settings).filter(([name]) => name !== 'signIn'),
    ...Object.entries(signIn).map(([name, value]) => [`signIn.${name}`, value] as const),
  ]);
  const unknown = [...given.keys()].filter((name) => !SETTINGS.some((setting) => setting.name === name));
  if (unknown.length > 0) throw new Error(`${file} has settings that mean nothing: ${unknown.join(', ')}`);
  const wrong = SETTINGS.filter(
    ({ name, isRight }) => given.has(name) && !holds(isRight, given.get(name), signIn),
  );
  if (wrong.length > 0) throw new Error(`${file} is wrong in: ${wrong.map(({ name }) => name).join(', ')}`);
  return SETTINGS.filter(({ name }) => !given.has(name)).map(({ name, without }) => `${name}: ${without}`);
}

function holds(isRight: Setting['isRight'], value: unknown, signIn: JsonRecord): boolean {
  try {
    return Boolean(isRight(value, signIn));
  } catch {
    return false;
  }
}
