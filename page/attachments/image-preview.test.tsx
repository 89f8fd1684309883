import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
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
