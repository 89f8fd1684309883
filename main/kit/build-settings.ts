import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { isRecord, type JsonRecord } from '../../shared/records.ts';
import { errorCode } from '../../shared/user-error.ts';
import { RESOURCES } from './program-root.ts';

/** What whoever publishes a build says about it, in one file. Packing checks it. */
export const BUILD_SETTINGS_FILE = join(RESOURCES, 'build.json');

type BuildSettings = {
  /** The origin of the sync service. */
  syncService?: unknown;
  /** The folder with a page for each version. */
  releaseNotes?: unknown;
  /** Clients for signing in through the browser. */
  signIn?: unknown;
  /** The feed of new versions, and who may have signed them. */
  updates?: unknown;
};

/** A build without this file can do all that needs none of it. */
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
