import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { isRecord, type JsonRecord } from '../../../shared/records.ts';
import { errorCode } from '../../../shared/user-error.ts';
import { RESOURCES } from '../program-root.ts';

/** The settings of a build, written by its publisher. `npm run package` checks them. */
export const BUILD_SETTINGS_FILE = join(RESOURCES, 'build.json');

type BuildSettings = {
  syncService?: unknown;
  /** The folder with a page for each version. */
  releaseNotes?: unknown;
  /** The clients for signing in through the browser. */
  signIn?: unknown;
  /** The address of the update feed and the allowed signatures. */
  updates?: unknown;
};

/** Without this file, features that need it are not offered. */
export const buildSettings: BuildSettings = readSettings();

function readSettings(): JsonRecord {
  try {
    const settings: unknown = JSON.parse(readFileSync(BUILD_SETTINGS_FILE, 'utf8'));
    if (isRecord(settings)) return settings;
    throw new Error('It must hold one JSON object.');
  } catch (error) {
    if (errorCode(error) !== 'ENOENT') {
      console.error('The program runs without the services that build-assets/build.json names:', error);
    }
    return {};
  }
}
