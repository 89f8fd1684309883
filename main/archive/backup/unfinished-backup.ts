import { existsSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import type { ProfileStore } from '../../profile/profile-document.ts';

declare module '../../profile/profile-document.ts' {
  interface ProfileDocument {
    /** The hidden file of a running export, or the hidden folder of a running restore. */
    unfinishedBackup?: string;
  }
}

export type UnfinishedBackup = ReturnType<typeof createUnfinishedBackup>;

/** Has the next start remove what a killed export or restore leaves in a folder of the user: up to 1 GB, or open letters. */
export function createUnfinishedBackup({ load, mutate }: Pick<ProfileStore, 'load' | 'mutate'>) {
  return {
    /** Must be called before the hidden file or folder is created. */
    async note(path: string): Promise<void> {
      // A backup to another disk must also work while this one is full.
      await mutate((profile) => {
        profile.unfinishedBackup = path;
      }).catch(() => {});
    },

    async remove(): Promise<void> {
      const { unfinishedBackup: path } = await load();
      // A removable disk that is away now may be back at a later start.
      if (path === undefined || !existsSync(dirname(path))) return;
      await rm(path, { recursive: true, force: true, maxRetries: 5 });
      await mutate((profile) => {
        if (profile.unfinishedBackup === path) delete profile.unfinishedBackup;
      });
    },
  };
}
