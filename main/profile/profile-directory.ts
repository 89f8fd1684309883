import { isAbsolute, join, parse, sep } from 'node:path';

const PRODUCT_NAME = 'Velmora Mail';

export type ProfileLocation = {
  appName: string;
  /** Set for profiles of tests and test services, which are separate from the user's own. */
  isIsolated: boolean;
  directory: string;
};

type Sources = {
  /** The folder where this user's programs keep their data. */
  dataRoot: string;
  /** The environment's VELMORA_PROFILE. */
  chosen: string | undefined;
  /** Set in builds for a test service, which have another name and profile. */
  staging?: { appName: string; folder: string } | undefined;
};

export function locateProfile({ dataRoot, chosen, staging }: Sources): ProfileLocation {
  if (staging) {
    const { appName, folder } = staging;
    return { appName, isIsolated: true, directory: join(dataRoot, appName, folder) };
  }
  // A relative path would depend on the directory from which the program is started.
  const isIsolated = chosen !== undefined && isWholePath(chosen);
  return { appName: PRODUCT_NAME, isIsolated, directory: isIsolated ? chosen : join(dataRoot, PRODUCT_NAME) };
}

/** On Windows "\\folder" depends on the current drive. */
function isWholePath(path: string): boolean {
  return isAbsolute(path) && (sep === '/' || parse(path).root.length > 1);
}
