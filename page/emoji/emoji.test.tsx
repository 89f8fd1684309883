import { useState } from 'react';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { normalizeBadge } from '../../shared/accounts/badge.ts';
import { Modal } from '../kit/overlays/modal.tsx';
import { createTextMeasure, findEmoji, loadEmojiCatalog, loadRecentEmoji } from './emoji-catalog.ts';
import { EmojiColorField } from './emoji-color-field.tsx';

function BadgeDialog({ onClose }: { onClose: () => void }) {
  const [badge, setBadge] = useState({ emoji: '', color: '#c2185b' });
  return (
    <Modal title="Группа" onClose={onClose}>
      <EmojiColorField value={badge} onChange={setBadge} disabled={false} />
    </Modal>
  );
}

test('the search finds Russian words in any order and letter case, with е for ё', async () => {
  const catalog = await loadEmojiCatalog();
  const found = (search: string) => findEmoji(catalog, search, 'flags', []).map(({ value }) => value);
  expect(found('  КОТ влюбл')).toEqual(['😻']);
  expect(found('зеленый круг')).toEqual(found('КРУГ зелёный'));
  expect(found('зеленый круг')).toContain('🟢');
  expect(found('щщщ')).toEqual([]);
});

test('every emoji on offer can be saved, and seen on this computer', async () => {
  const catalog = await loadEmojiCatalog();
  expect(catalog.length).toBeGreaterThan(1800);
  for (const { value } of catalog) expect(normalizeBadge({ emoji: value }).emoji).toBe(value);
  const widthOf = createTextMeasure();
  const unknown = widthOf('\u{1F8FF}');
  expect(catalog.filter(({ value }) => widthOf(value) === unknown)).toEqual([]);
});

test('damaged and overlong lists of recent emoji load as far as they are usable', () => {
  localStorage.setItem('velmora-recent-emoji', JSON.stringify([7, ...Array(30).fill('😀')]));
  expect(loadRecentEmoji()).toEqual(Array(24).fill('😀'));
  localStorage.setItem('velmora-recent-emoji', '{');
  expect(loadRecentEmoji()).toEqual([]);
});

test('an emoji and a colour are chosen by keyboard alone, and Escape leaves the dialog open', async () => {
  const onClose = vi.fn();
  await render(<BadgeDialog onClose={onClose} />);
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  const trigger = page.getByRole('button', { name: 'Выбрать эмодзи и цвет' });

  await userEvent.keyboard('{Tab}{Enter}');
  await expect.element(button('Цвет #C2185B')).toHaveAttribute('aria-pressed', 'true');
  await userEvent.keyboard('{Tab}{Tab}{ArrowDown}{ArrowRight}{Enter}');
  await expect.element(button('Цвет #673AB7')).toHaveAttribute('aria-pressed', 'true');

  await page.getByLabelText('Поиск эмодзи').fill('ёлка новогод');
  await expect.element(button('Новогодняя елка')).toBeVisible();
  await userEvent.keyboard('{ArrowDown}{Enter}');
  await expect.element(page.getByRole('textbox', { name: 'Эмодзи', exact: true })).toHaveValue('🎄');
  expect(loadRecentEmoji()).toEqual(['🎄']);

  await userEvent.keyboard('{Escape}');
  await expect.element(trigger).toHaveFocus();
  await expect.element(trigger).toHaveAttribute('aria-expanded', 'false');
  expect(onClose).not.toHaveBeenCalled();
  await userEvent.keyboard('{Escape}');
  expect(onClose).toHaveBeenCalledOnce();
});

test('a double click on a recent emoji chooses that one', async () => {
  localStorage.setItem('velmora-recent-emoji', JSON.stringify(['😀', '🎄']));
  await render(<BadgeDialog onClose={() => {}} />);
  await page.getByRole('button', { name: 'Выбрать эмодзи и цвет' }).click();
  await page.getByRole('button', { name: 'Недавние' }).click();
  await page.getByRole('button', { name: 'Новогодняя елка' }).dblClick();
  await expect.element(page.getByRole('textbox', { name: 'Эмодзи', exact: true })).toHaveValue('🎄');
});
