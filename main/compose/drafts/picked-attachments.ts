import { randomUUID } from 'node:crypto';
import { stat } from 'node:fs/promises';
import { basename } from 'node:path';
import type { GivenFile } from '../../../shared/bridge/operation.ts';
import {
  type DraftAttachmentRef,
  MAX_ATTACHMENT_BYTES,
  MAX_ATTACHMENTS,
} from '../../../shared/compose/draft.ts';
import { UserError } from '../../../shared/user-error.ts';
import { readWholeFile } from '../../kit/read-whole-file.ts';
import { createSerialQueue } from '../../kit/serial-queue.ts';
import { safeFilename } from '../../mail/letter/attachment-content.ts';
import type { FileDialogs } from '../../shell/desktop-shell.ts';
import { assertAttachmentSize } from './attachment-rules.ts';

const MAX_PICKS = 500;
/** Dropped files stay in memory until their letter is saved, which is a matter of seconds. */
const MAX_HELD_BYTES = 5 * MAX_ATTACHMENT_BYTES;
const TOO_MUCH_HELD =
  'Слишком много несохранённых вложений. Сохраните открытые письма и добавьте файл ещё раз.';

type PickedAttachment = DraftAttachmentRef & {
  source: { path: string } | { content: Buffer };
};
export type PickedAttachments = ReturnType<typeof createPickedAttachments>;

/** Files that the user chose for a letter, until it is saved or sent. Those from the disk are read only then. */
export function createPickedAttachments(dialogs: Pick<FileDialogs, 'open'>) {
  const picks = new Map<string, PickedAttachment>();
  const inTurn = createSerialQueue();

  function release(ids: readonly string[]): void {
    for (const id of ids) picks.delete(id);
  }

  function add(chosen: readonly PickedAttachment[]): DraftAttachmentRef[] {
    for (const pick of chosen) picks.set(pick.id, pick);
    release([...picks.keys()].slice(0, -MAX_PICKS));
    return chosen.map(({ source, ...shown }) => shown);
  }

  async function receive(file: GivenFile): Promise<DraftAttachmentRef> {
    const { name, size } = file;
    if (!Number.isInteger(size) || size < 0) throw new UserError('Некорректное вложение.');
    assertAttachmentSize([{ size }]);
    const held = [...picks.values()].filter(({ source }) => 'content' in source);
    assertAttachmentSize([...held, { size }], MAX_HELD_BYTES, TOO_MUCH_HELD);
    const content = await file.arrayBuffer().catch((cause: unknown) => {
      throw new UserError('Не удалось прикрепить файл. Добавьте его ещё раз.', { cause });
    });
    const attachment = { id: randomUUID(), filename: safeFilename(name), size };
    add([{ ...attachment, source: { content: Buffer.from(content) } }]);
    return attachment;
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

    /** Takes in a file that was dropped or pasted into a letter. Only one at a time, so that the memory suffices. */
    receive: (file: GivenFile) => inTurn(() => receive(file)),

    find: (id: string): DraftAttachmentRef | undefined => picks.get(id),
    async read(id: string): Promise<Buffer> {
      const { source, size } = picks.get(id) ?? {};
      if (!source || size === undefined) throw new UserError('Выберите вложение заново.');
      // Whoever reads clears the bytes afterwards.
      return 'path' in source ? readWholeFile(source.path, size) : Buffer.from(source.content);
    },
    release,
  };
}
