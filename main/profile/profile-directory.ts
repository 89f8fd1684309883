import { isAbsolute, join, parse, sep } from 'node:path';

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
  /** The build for a test service has a name and a profile of its own. */
  staging?: { appName: string; folder: string } | undefined;
};

export function locateProfile({ dataRoot, chosen, staging }: Sources): ProfileLocation {
  if (staging) {
    const { appName, folder } = staging;
    return { appName, isIsolated: true, directory: join(dataRoot, appName, folder) };
  }
  // A relative path would name another profile with every directory that the program is started from.
  const isIsolated = chosen !== undefined && isWholePath(chosen);
  return { appName: PRODUCT_NAME, isIsolated, directory: isIsolated ? chosen : join(dataRoot, PRODUCT_NAME) };
}

/** On Windows "\\folder" lies on whichever drive the program is started from. */
function isWholePath(path: string): boolean {
  return isAbsolute(path) && (sep === '/' || parse(path).root.length > 1);
}
