import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { isRecord, type JsonRecord } from '../../../shared/records.ts';
import { fileSize } from '../../kit/files/file-size.ts';
import { moveOver } from '../../kit/files/held-files.ts';
import { PROFILE_FILE } from '../../kit/files/profile-file.ts';
import { replaceFile } from '../../kit/files/replace-file.ts';

/**
 * The browser writes this file with a delay of up to 20 seconds. Until then it may still contain a key that is no
 * longer used.
 */
export const WRITTEN_AFTER_MS = 20_000;

/**
 * Keeps a copy of the one key on which all of `safeStorage` depends on Windows. The key is in the browser's file
 * `Local State` (`os_crypt.encrypted_key`), encrypted by Windows. If Windows once fails to decrypt it, or the file is
 * damaged, the browser overwrites it with a new key, and all sealed data would be lost. The copy is stored with a
 * proof, a key of the program's own, which shows later whether the copied key is in use.
 */
export function keepSystemKey(directory: string) {
  const browserFile = join(directory, 'Local State');
  const keptFile = join(directory, 'system-key.json');
  const profileFile = join(directory, PROFILE_FILE);
  const read = async () => {
    const { systemKey, proof } = await readJson(keptFile);
    if (typeof systemKey !== 'string' || typeof proof !== 'string') return undefined;
    return { systemKey, proof: Buffer.from(proof, 'base64') };
  };

  return {
    profileFile,

    /** Must run before the browser reads its file. */
    async restore(): Promise<void> {
      const kept = await read();
      if (!kept) return;
      // The key is lost for good, and the user has renamed the profile file to start anew. No other key opens that file.
      if ((await fileSize(profileFile)) === undefined) return moveOver(keptFile, `${keptFile}.former`);
      const state = await readJson(browserFile);
      const browserKeys = isRecord(state.os_crypt) ? state.os_crypt : {};
      if (browserKeys.encrypted_key === kept.systemKey) return;
      const restored = { ...state, os_crypt: { ...browserKeys, encrypted_key: kept.systemKey } };
      await replaceFile(browserFile, Buffer.from(JSON.stringify(restored)));
    },

    /** Can only be decrypted with the kept key. */
    proof: async () => (await read())?.proof,

    async keep(proof: Buffer): Promise<void> {
      const { os_crypt: browserKeys } = await readJson(browserFile);
      const systemKey = isRecord(browserKeys) ? browserKeys.encrypted_key : undefined;
      if (typeof systemKey !== 'string') return;
      const content = JSON.stringify({ systemKey, proof: proof.toString('base64') });
      await replaceFile(keptFile, Buffer.from(content));
    },
  };
}
export type KeptSystemKey = ReturnType<typeof keepSystemKey>;

/** Returns an empty record if the file is missing or damaged. */
async function readJson(path: string): Promise<JsonRecord> {
  try {
    const value: unknown = JSON.parse(await readFile(path, 'utf8'));
    return isRecord(value) ? value : {};
  } catch {
    return {};
  }
}
