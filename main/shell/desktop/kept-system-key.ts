import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { isRecord, type JsonRecord } from '../../../shared/records.ts';
import { fileSize } from '../../kit/file-size.ts';
import { moveOver } from '../../kit/held-files.ts';
import { PROFILE_FILE } from '../../kit/profile-file.ts';
import { replaceFile } from '../../kit/replace-file.ts';

/** The browser writes its file at most this late. Until then it may still name a key that is no longer in use. */
export const WRITTEN_AFTER_MS = 20_000;

/**
 * On Windows everything that `safeStorage` locks hangs on one key, which lies in the browser's file `Local State`, locked
 * by Windows itself (`os_crypt.encrypted_key`). When Windows fails to open it once, or when the file is damaged, the
 * browser makes a new key and writes it over the old one: all that was sealed before would be lost. So the profile keeps
 * the key, as Windows has locked it, with one of the program's own that proves later on that it is in use.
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

    /** Before the browser reads its file. */
    async restore(): Promise<void> {
      const kept = await read();
      if (!kept) return;
      // The key is lost for good, and the user begins anew. The renamed file would open with no other.
      if ((await fileSize(profileFile)) === undefined) return moveOver(keptFile, `${keptFile}.former`);
      const state = await readJson(browserFile);
      const browserKeys = isRecord(state.os_crypt) ? state.os_crypt : {};
      if (browserKeys.encrypted_key === kept.systemKey) return;
      const restored = { ...state, os_crypt: { ...browserKeys, encrypted_key: kept.systemKey } };
      await replaceFile(browserFile, Buffer.from(JSON.stringify(restored)));
    },

    /** Opens only with the kept key. */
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

/** Empty when there is no such file, or only a damaged one. */
async function readJson(path: string): Promise<JsonRecord> {
  try {
    const value: unknown = JSON.parse(await readFile(path, 'utf8'));
    return isRecord(value) ? value : {};
  } catch {
    return {};
  }
}
