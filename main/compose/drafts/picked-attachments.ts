import { randomUUID } from 'node:crypto';
import { stat } from 'node:fs/promises';
import { basename } from 'node:path';
import { type DraftAttachmentRef, MAX_ATTACHMENTS } from '../../../shared/compose/draft.ts';
import { UserError } from '../../../shared/user-error.ts';
import { readWholeFile } from '../../kit/read-whole-file.ts';
import { safeFilename } from '../../mail/letter/safe-filename.ts';
import type { FileDialogs } from '../../shell/desktop-shell.ts';
import { assertAttachmentSize } from './attachment-rules.ts';

const MAX_PICKS = 500;

type PickedAttachment = DraftAttachmentRef & { path: string };
export type PickedAttachments = ReturnType<typeof createPickedAttachments>;

/** Files that the user chose for a letter, until it is saved or sent. They are read only then. */
export function createPickedAttachments(dialogs: Pick<FileDialogs, 'open'>) {
  const picks = new Map<string, PickedAttachment>();

  function release(ids: readonly string[]): void {
    for (const id of ids) picks.delete(id);
  }

  return {
    async select(): Promise<DraftAttachmentRef[]> {
      const paths = await dialogs.open({ title: 'Выберите вложения', multiple: true });
      if (paths.length > MAX_ATTACHMENTS) throw new UserError('Можно выбрать не более 20 вложений.');
      const chosen: PickedAttachment[] = [];
      for (const path of paths) {
        const info = await stat(path);
        if (!info.isFile()) throw new UserError('Выберите обычный файл.');
        chosen.push({ id: randomUUID(), path, filename: safeFilename(basename(path)), size: info.size });
      }
      assertAttachmentSize(chosen);
      for (const pick of chosen) picks.set(pick.id, pick);
      release([...picks.keys()].slice(0, -MAX_PICKS));
      return chosen.map(({ path, ...shown }) => shown);
    },

    find: (id: string): DraftAttachmentRef | undefined => picks.get(id),
    async read(id: string): Promise<Buffer> {
      const pick = picks.get(id);
      if (!pick) throw new UserError('Выберите вложение заново.');
      return readWholeFile(pick.path, pick.size);
    },
    release,
  };
}
