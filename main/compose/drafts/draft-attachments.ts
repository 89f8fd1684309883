import { readdir, rm } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import type { DraftAttachmentRef } from '../../../shared/compose/draft.ts';
import { UserError } from '../../../shared/user-error.ts';
import { readWholeFile } from '../../kit/read-whole-file.ts';
import { replaceFile } from '../../kit/replace-file.ts';
import { openSealedBytes, SEAL_BYTES, sealBytes } from '../../kit/sealed-bytes.ts';
import { isAttachmentId, referencedIds, UNREADABLE_FILE } from './attachment-rules.ts';

export type DraftAttachmentStore = ReturnType<typeof createDraftAttachmentStore>;

/** Keeps the content of draft attachments outside the profile, each in an encrypted file of its own. */
export function createDraftAttachmentStore(directory: string) {
  if (!isAbsolute(directory)) throw new UserError('Нужен абсолютный путь для вложений черновиков.');

  function pathOf(id: string): string {
    if (!isAttachmentId(id)) throw new UserError('Некорректное вложение черновика.');
    return join(directory, `${id}.enc`);
  }

  return {
    referencedIds,

    async write(id: string, content: Buffer, key: Buffer): Promise<void> {
      const path = pathOf(id);
      await replaceFile(path, await sealBytes(content, key, id));
    },

    async read({ id, size }: Pick<DraftAttachmentRef, 'id' | 'size'>, key: Buffer): Promise<Buffer> {
      const path = pathOf(id);
      try {
        return await openSealedBytes(await readWholeFile(path, size + SEAL_BYTES), key, id);
      } catch (cause) {
        throw new UserError(UNREADABLE_FILE, { cause });
      }
    },

    async remove(ids: Iterable<string>): Promise<void> {
      await Promise.allSettled([...ids].map((id) => rm(pathOf(id), { force: true })));
    },

    /** Deletes what no draft mentions and what an interrupted write left. Other files are not ours. */
    async prune(drafts: readonly unknown[]): Promise<void> {
      const live = referencedIds(drafts);
      const names = await readdir(directory).catch(() => []);
      const unused = names.filter((name) => {
        const [id = '', extension, writing, suffix] = name.split('.');
        if (!isAttachmentId(id) || extension !== 'enc') return false;
        return writing === undefined ? !live.has(id) : isAttachmentId(writing) && suffix === 'tmp';
      });
      await Promise.allSettled(unused.map((name) => rm(join(directory, name), { force: true })));
    },
  };
}
