import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { Modal } from '../overlays/modal.tsx';
import { keepFocus } from './kept-focus.ts';

test('a frame that keeps taking the focus from a dialog is removed', async () => {
  keepFocus();
  await render(
    <Modal title="Вход" onClose={() => {}}>
      <input aria-label="Пароль" />
    </Modal>,
  );
  const letter = document.body.appendChild(document.createElement('iframe'));
  await expect
    .poll(() => {
      letter.contentWindow?.focus();
      return letter.isConnected;
    })
    .toBe(false);
  await expect.element(page.getByLabelText('Пароль')).toHaveFocus();
});
