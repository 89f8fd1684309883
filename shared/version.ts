import { UserError } from './user-error.ts';

const VERSION = /^(?:0|[1-9]\d{0,5})(?:\.(?:0|[1-9]\d{0,5})){2}$/;

/** Returns a positive number if the first version is newer. */
export function compareVersions(one: unknown, other: unknown): number {
  const [first, second] = [partsOf(one), partsOf(other)];
  const index = first.findIndex((part, place) => part !== second[place]);
  return index < 0 ? 0 : (first[index] ?? 0) - (second[index] ?? 0);
}

function partsOf(version: unknown): number[] {
  if (typeof version !== 'string' || !VERSION.test(version)) {
    throw new UserError('Некорректная версия обновления.');
  }
  return version.split('.').map(Number);
}
