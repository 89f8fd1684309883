import { randomUUID } from 'node:crypto';
import { stat } from 'node:fs/promises';
import { basename } from 'node:path';
import {
  type AttachmentPiece,
  type DraftAttachmentRef,
  MAX_ATTACHMENT_BYTES,
  MAX_ATTACHMENTS,
} from '../../../shared/compose/draft.ts';
import { UserError } from '../../../shared/user-error.ts';
import type { FileDialogs } from '../../shell/desktop-shell.ts';
import { safeFilename } from '../mail/letter/attachment-content.ts';
import { assertAttachmentSize } from './attachment-rules.ts';
import { readWholeFile } from './read-whole-file.ts';

const MAX_PICKS = 500;
/** Dropped files stay in memory until their letter is saved, which is a matter of seconds. */
const MAX_HELD_BYTES = 5 * MAX_ATTACHMENT_BYTES;

type PickedAttachment = DraftAttachmentRef & {
  /** Where its content is: in a file, or in memory as far as it has arrived. */
  source: { path: string } | { content: Buffer; arrived: number };
};
export type PickedAttachments = ReturnType<typeof createPickedAttachments>;

/** Files that the user chose for a letter, until it is saved or sent. Those from the disk are read only then. */
export function createPickedAttachments(dialogs: Pick<FileDialogs, 'open'>) {
  const picks = new Map<string, PickedAttachment>();

  function release(ids: readonly string[]): void {
    for (const id of ids) picks.delete(id);
  }

  function add(chosen: readonly PickedAttachment[]): DraftAttachmentRef[] {
    for (const pick of chosen) picks.set(pick.id, pick);
    release([...picks.keys()].slice(0, -MAX_PICKS));
    return chosen.map(({ source, ...shown }) => shown);
  }

  function begin({ filename, size }: AttachmentPiece): DraftAttachmentRef | undefined {
    if (!Number.isInteger(size) || size < 0) throw new UserError('Некорректное вложение.');
    const held = [...picks.values()].filter(({ source }) => 'content' in source);
    assertAttachmentSize([{ size }]);
    assertAttachmentSize([...held, { size }], MAX_HELD_BYTES);
    const source = { content: Buffer.alloc(size), arrived: 0 };
    return add([{ id: randomUUID(), filename: safeFilename(filename), size, source }])[0];
  }

  return {
    async select(): Promise<DraftAttachmentRef[]> {
      const paths = await dialogs.open({ title: 'Выберите вложения', multiple: true });
      if (paths.length > MAX_ATTACHMENTS) throw new UserError('Можно выбрать не более 20 вложений.');
      const chosen: PickedAttachment[] = [];
      for (const path of paths) {
        const info = await stat(path);
        if (!info.isFile()) throw new UserError('Выберите обычный файл.');
        const filename = safeFilename(basename(path));
        chosen.push({ id: randomUUID(), filename, size: info.size, source: { path } });
      }
      assertAttachmentSize(chosen);
      return add(chosen);
    },

    /** Takes in a file that was dropped or pasted into the letter. Its first piece has no id yet. */
    receive(piece: AttachmentPiece): DraftAttachmentRef {
      const id = piece.id ?? begin(piece)?.id ?? '';
      const pick = picks.get(id);
      const bytes = Buffer.from(String(piece.contentBase64), 'base64');
      if (!pick || !('content' in pick.source) || pick.source.arrived + bytes.length > pick.size) {
        throw new UserError('Не удалось прикрепить файл. Добавьте его ещё раз.');
      }
      const { source, ...shown } = pick;
      bytes.copy(source.content, source.arrived);
      source.arrived += bytes.length;
      return shown;
    },

    find: (id: string): DraftAttachmentRef | undefined => picks.get(id),
    async read(id: string): Promise<Buffer> {
      const { source, size } = picks.get(id) ?? {};
      if (!source || size === undefined || ('content' in source && source.arrived < size)) {
        throw new UserError('Выберите вложение заново.');
      }
      // Whoever reads clears the bytes afterwards.
      return 'path' in source ? readWholeFile(source.path, size) : Buffer.from(source.content);
    },
    release,
  };
}
