import { type ClipboardEvent, type DragEvent, useState } from 'react';
import type { DesktopBridge } from '../../shared/bridge/desktop-bridge.ts';
import type { DraftAttachmentRef } from '../../shared/compose/draft.ts';

/** Gives the program a file that the page was handed. The page never learns where it lies. */
export async function handOverFile(
  file: File,
  addAttachment: Required<DesktopBridge>['addAttachment'],
): Promise<DraftAttachmentRef> {
  await file
    .slice(0, 1)
    .arrayBuffer()
    .catch((cause) => {
      throw new Error(`Не удалось прочитать «${file.name}». Прикрепить можно файл, но не папку.`, { cause });
    });
  return addAttachment(file);
}

/** What the letter does with files that are dropped on it or pasted into it. */
export function useGivenFiles(onFiles: (files: File[]) => void) {
  const [isOver, setOver] = useState(false);
  const hold = (event: DragEvent) => {
    if (!event.dataTransfer.types.includes('Files')) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = 'copy';
    setOver(true);
  };
  return {
    isOver,
    handlers: {
      onDragEnter: hold,
      onDragOver: hold,
      onDragLeave({ currentTarget, relatedTarget }: DragEvent) {
        if (!currentTarget.contains(relatedTarget as Node | null)) setOver(false);
      },
      onDrop(event: DragEvent) {
        setOver(false);
        if (event.dataTransfer.files.length === 0) return;
        event.preventDefault();
        onFiles([...event.dataTransfer.files]);
      },
      onPasteCapture(event: ClipboardEvent) {
        const files = pastedFiles(event.clipboardData);
        if (files.length === 0) return;
        event.preventDefault();
        onFiles(files);
      },
    },
  };
}

/** Text copied from an office program brings a picture of itself along; then the text is meant. */
function pastedFiles(clipboard: DataTransfer): File[] {
  const files = [...clipboard.files];
  const text = clipboard.getData('text/plain').trim();
  if (text !== '' && !files.some(({ name }) => text.includes(name))) return [];
  // A picture from the clipboard has no name of its own.
  return files.map((file) =>
    file.name === 'image.png' ? new File([file], 'Изображение.png', { type: file.type }) : file,
  );
}
