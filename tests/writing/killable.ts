import {
  type DraftAttachmentStore,
  removeUnusedAttachments,
  unreadableFile,
} from '../../main/compose/drafts/draft-attachments.ts';
import type { ProfileStore } from '../../main/profile/profile-document.ts';
import { UserError } from '../../shared/user-error.ts';

export const never = () => new Promise<never>(() => {});
const killed = () => {
  throw new Error('killed');
};

/** The part of the data for which the disk is full. */
export type FullFor = 'profile' | 'files' | 'both';

const full = () => {
  throw new UserError('Не удалось сохранить файл: на диске закончилось место.', { code: 'ENOSPC' });
};

/**
 * Everything outside the program that it uses, from its start until it is killed. It can be killed whenever it waits
 * for its profile, its files, the network or a mail server; then nothing that it had begun continues. `files` are the
 * draft attachments on the disk.
 */
export function startKillable(
  profile: ProfileStore,
  files: Map<string, Buffer>,
  disk: { fullFor?: FullFor | undefined },
) {
  const death = Promise.withResolvers<void>();
  let isDead = false;
  let waitsLeft = Number.POSITIVE_INFINITY;
  const kill = () => {
    isDead = true;
    death.resolve();
  };

  async function outside<Result>(work: () => Promise<Result>): Promise<Result> {
    if (waitsLeft-- <= 0) kill();
    if (isDead) return never();
    try {
      const result = await work();
      if (waitsLeft-- <= 0) kill();
      return isDead ? await never() : result;
    } catch (error) {
      return isDead ? never() : Promise.reject(error);
    }
  }

  const attachmentStore: DraftAttachmentStore = {
    write: (_, id, content) =>
      outside(async () => {
        if (disk.fullFor && disk.fullFor !== 'profile') full();
        files.set(id, Buffer.from(content));
      }),
    read: (_, { id, filename }) =>
      outside(async () => {
        const content = files.get(id);
        if (!content) throw unreadableFile(filename);
        return Buffer.from(content);
      }),
    async remove(ids) {
      if (!isDead) for (const id of ids) files.delete(id);
    },
    prune: async () => {},
  };
  const tidy = removeUnusedAttachments(attachmentStore);
  const store: ProfileStore = {
    load: () => (isDead ? never() : profile.load()),
    mutate: (change, onFailure) =>
      outside(() =>
        profile.mutate(async (document) => {
          const before = await profile.load();
          const result = await Promise.race([change(document), death.promise.then(killed)]);
          if (isDead) killed();
          if (disk.fullFor && disk.fullFor !== 'files') full();
          await tidy(before, document);
          return result;
        }, onFailure),
      ),
  };

  return {
    outside,
    attachmentStore,
    ...store,
    life: {
      death: death.promise,
      kill,
      killAfter(waits: number) {
        waitsLeft = waits;
      },
    },
  };
}
