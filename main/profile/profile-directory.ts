import { isAbsolute, join } from 'node:path';
import { STAGING_PRODUCT_NAME, stagingProfileKey } from '../sync/staging-origin.ts';

const PRODUCT_NAME = 'Velmora Mail';

export type ProfileLocation = {
  /** The program's name in its window and its notices. */
  appName: string;
  /** A profile of a test or a test service, apart from the user's own. */
  isIsolated: boolean;
  directory: string;
};

type Sources = {
  /** Where this user's programs keep their data. */
  dataRoot: string;
  /** The environment's VELMORA_PROFILE. */
  chosen: string | undefined;
  stagingOrigin: string | undefined;
};

export function locateProfile({ dataRoot, chosen, stagingOrigin }: Sources): ProfileLocation {
  if (stagingOrigin !== undefined) {
    const directory = join(dataRoot, STAGING_PRODUCT_NAME, stagingProfileKey(stagingOrigin));
    return { appName: STAGING_PRODUCT_NAME, isIsolated: true, directory };
  }
  // A relative path would name another profile with every directory that the program is started from.
  const isIsolated = chosen !== undefined && isAbsolute(chosen);
  return { appName: PRODUCT_NAME, isIsolated, directory: isIsolated ? chosen : join(dataRoot, PRODUCT_NAME) };
}
