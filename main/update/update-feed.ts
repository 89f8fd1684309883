/*
 * Turns two JSON documents, the local feed configuration and the published manifest, into checked
 * values. Both pass through `parseUtf8Json` and `secureAddress`, and what breaks a rule throws
 * instead of being corrected. Digests leave here in lower case, so that they can be compared as
 * plain strings with the output of `digest('hex')`.
 */
import { readFile } from 'node:fs/promises';
import { isRecord } from '../../shared/records.ts';
import { matches } from '../../shared/text.ts';
import { errorCode, UserError } from '../../shared/user-error.ts';
import { compareVersions } from '../../shared/version.ts';

/**
 * 367,001,600 bytes; a size of exactly this many is still accepted.
 */
const MAX_INSTALLER_BYTES = 350 * 1024 ** 2;
const MAX_NOTES_LENGTH = 4_000;
const SHA256 = /^[\da-f]{64}$/i;

/** The address of the update feed, and the certificates that may sign updates. */
export type UpdateFeedConfiguration = { manifest: string; certificates: string[] };

/** The newest release as published in the feed. */
export type UpdateManifest = {
  version: string;
  installer: string;
  sha256: string;
  size: number;
  notes: string;
};

/** Undefined in builds without updates. */
export async function readFeedConfiguration(path: string): Promise<UpdateFeedConfiguration | undefined> {
  const content = await readFile(path).catch((error: unknown) => {
    // Only a missing file means a build without updates. Other read errors, such as denied access,
    // reach the caller.
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  });
  // A buffer is truthy even when empty, so an empty file fails in `JSON.parse` and isn't taken for
  // a missing one.
  return content && feedConfiguration(parseUtf8Json(content));
}

export function feedConfiguration(value: unknown): UpdateFeedConfiguration {
  const { manifest, certificates } = isRecord(value) ? value : {};
  const address = secureAddress(manifest).href;
  // `every` is true for an empty list, so the length needs its own check.
  const isPinned = Array.isArray(certificates) && certificates.length > 0;
  if (!isPinned || !certificates.every((certificate) => matches(certificate, SHA256))) {
    throw new UserError('Укажите SHA-256 сертификата подписи обновлений.');
  }
  return { manifest: address, certificates: certificates.map((certificate) => certificate.toLowerCase()) };
}

/** `manifestAddress` is the address of this content. The installer's address is relative to it. */
export function updateManifest(content: Uint8Array, manifestAddress: string): UpdateManifest {
  const value = parseUtf8Json(content);
  const { version, installer, sha256, size, notes } = isRecord(value) ? value : {};
  // Throws if the text is not a version.
  compareVersions(version, version);
  const address = secureAddress(installer, manifestAddress);
  if (address.origin !== new URL(manifestAddress).origin || !/\.exe$/i.test(address.pathname)) {
    throw new UserError('Адрес установщика не соответствует каналу обновлений.');
  }
  // `isInteger` is false for a string, so a size in quotes is refused.
  const isSize = Number.isInteger(size) && Number(size) >= 1 && Number(size) <= MAX_INSTALLER_BYTES;
  if (!matches(sha256, SHA256) || !isSize) {
    throw new UserError('Некорректная контрольная сумма или размер установщика.');
  }
  return {
    version: String(version),
    installer: address.href,
    sha256: sha256.toLowerCase(),
    size: Number(size),
    notes: typeof notes === 'string' ? notes.trim().slice(0, MAX_NOTES_LENGTH) : '',
  };
}

function secureAddress(value: unknown, base?: string): URL {
  if (typeof value !== 'string' || value.trim() === '') throw new UserError('Не указан адрес обновлений.');
  // Without a base, a relative address makes `new URL` throw a `TypeError`, not a `UserError`.
  const address = new URL(value, base);
  const { protocol, username, password, hash } = address;
  if (protocol !== 'https:' || username || password || hash) {
    throw new UserError('Адрес обновлений должен использовать HTTPS.');
  }
  return address;
}

function parseUtf8Json(content: Uint8Array): unknown {
  // `TextDecoder` drops a leading byte order mark, which `JSON.parse` would reject.
  return JSON.parse(new TextDecoder().decode(content));
}
