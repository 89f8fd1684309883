import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

const ROOT = join(import.meta.dirname, '..');
/** Finds the folder of a package in a file's path, also for a package inside another. */
const PACKAGE = /\/(node_modules\/(?:.*\/node_modules\/)?(?:@[^/]+\/)?[^/]+)\//;
const LICENSE = /^(licen[cs]e|copying|notice)/i;

type LockedPackage = { dev?: boolean; optional?: boolean; devOptional?: boolean };

/**
 * Returns the licences of all third-party parts of the program: code, fonts and the resources for PDF files. The
 * compiled modules show which packages are used, including optional ones.
 */
export function licenseTexts(modules: Iterable<string>): string {
  const lock: Record<string, LockedPackage> = JSON.parse(
    readFileSync(join(ROOT, 'package-lock.json'), 'utf8'),
  ).packages;
  const compiled = [...modules].map((path) => PACKAGE.exec(path.replaceAll('\\', '/'))?.[1]);
  const packages = Object.entries(lock).filter(
    ([path, { dev, optional, devOptional }]) =>
      path && (compiled.includes(path) || !(dev || optional || devOptional)),
  );
  return packages
    .flatMap(([path]) => {
      const { name, version } = JSON.parse(readFileSync(join(ROOT, path, 'package.json'), 'utf8'));
      const files = licenseFiles(join(ROOT, path));
      // A package without a licence may not be distributed.
      if (files.length === 0) throw new Error(`The package ${name} has no licence text`);
      return files.map((file) => `===== ${name} ${version}\n\n${readFileSync(file, 'utf8').trim()}\n`);
    })
    .join('\n\n');
}

/** Some folders of a package, for example with fonts, have licences of their own. */
function licenseFiles(folder: string): string[] {
  return readdirSync(folder, { withFileTypes: true }).flatMap((entry) => {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) return entry.name === 'node_modules' ? [] : licenseFiles(path);
    return LICENSE.test(entry.name) ? [path] : [];
  });
}
