import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { keepFocus } from '../kit/hands/kept-focus.ts';
import type { DialogProps } from '../workspace/dialog-props.ts';
import AttachmentPreviewDialog from './attachment-preview-dialog.tsx';
import './attachments.css';
import { ImagePreview } from './image-preview.tsx';
import { openAttachmentPreview } from './open-preview.ts';

test('a picture is drawn at the chosen size, and the end of its process is reported', async () => {
  const answer = { data: 'R0lGODlhAgABAIAAAP///wAAACwAAAAAAgABAAACAoQKADs=', contentType: 'image/gif' };
  const preview = await openAttachmentPreview(answer, new AbortController().signal);
  if (preview.kind !== 'image') throw new Error('not a picture');
  await render(<ImagePreview preview={preview} filename="Точки.gif" footer={(tools) => tools} />);
  const picture = page.getByRole('img', { name: 'Точки.gif' });
  const frame = () => picture.element().querySelector('iframe');
  await expect.poll(() => [frame()?.clientWidth, frame()?.clientHeight]).toEqual([2, 1]);
  const enlarge = page.getByRole('button', { name: 'Увеличить изображение' });
  for (let press = 0; press < 4; press += 1) await enlarge.click();
  await expect.poll(() => [frame()?.clientWidth, frame()?.clientHeight]).toEqual([4, 2]);

  // The shell reports the end of a frame's process with this event.
  frame()?.dispatchEvent(new Event('error'));
  await expect
    .element(page.getByRole('alert'))
    .toHaveTextContent('Предпросмотр этого изображения недоступен.');
});

test('opening a picture leaves the focus on the download button', async () => {
  const canvas = Object.assign(document.createElement('canvas'), { width: 8_000, height: 1 });
  const data = canvas.toDataURL('image/png').split(',')[1];
  Object.assign(window, {
    velmora: { getAttachmentPreview: async () => ({ data, contentType: 'image/png' }) },
  });
  keepFocus();
  const props = { request: { attachment: {}, filename: 'Полоса.png' } } as DialogProps<'attachmentPreview'>;
  await render(<AttachmentPreviewDialog {...props} />);
  const download = page.getByRole('button', { name: 'Скачать' });
  await expect.element(download).toHaveFocus();
  await expect.element(page.getByRole('group', { name: 'Масштаб изображения' })).toBeVisible();
  await expect.element(download).toHaveFocus();
});
