/*
 * Checks how the window's width is divided among the account rail, the folders, the message list
 * and the reader. The first two tests call the layout functions directly. The last one renders the
 * shell with a real handle and follows a width from the pointer to the style and to localStorage.
 */
import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import '../folders/folders.css';
import {
  clampPaneWidth,
  computePaneLayout,
  readSavedWidths,
  type SavedWidths,
} from '../workspace/pane-layout.ts';
import { PaneResizeHandle } from '../workspace/pane-resize-handle.tsx';
import { WorkspaceShell } from './workspace-shell.tsx';

// A width of 0 means that the pane is hidden: the folders are gone at 850 and the list as well at
// 680. The reader gets what is left, so in the last row 1000 - 248 - 204 - 248 leaves it 300.
test.each<[workspace: number, saved: SavedWidths, rail: number, folders: number, messages: number]>([
  [1500, {}, 160, 238, 380],
  [1440, {}, 160, 226, 344],
  [1200, {}, 160, 200, 310],
  [1000, {}, 160, 184, 294],
  [850, {}, 160, 0, 310],
  [800, {}, 160, 0, 310],
  [680, {}, 160, 0, 0],
  [1440, { rail: 60, folders: 300, messages: 600 }, 60, 300, 600],
  // The panes are wider than the window: the list shrinks first, and the reader keeps its width.
  [1000, { rail: 248, folders: 360, messages: 600 }, 248, 204, 248],
])(
  'a window of %i px with stored widths %o is divided into %i, %i and %i',
  (workspace, saved, rail, folders, messages) => {
    const layout = computePaneLayout(workspace, saved);
    expect([layout.rail.width, layout.folders.width, layout.messages.width]).toEqual([
      rail,
      folders,
      messages,
    ]);
  },
);

// The stored 10 is raised to 56 and 999 is lowered to 600, while "wide" is no number and leaves
// its key out of the result.
test('stored pane widths are limited to the allowed range, and invalid ones ignored', () => {
  localStorage.setItem('velmora-account-rail-width', '10');
  localStorage.setItem('velmora-folder-sidebar-width', 'wide');
  localStorage.setItem('velmora-message-list-width', '999');
  expect(readSavedWidths()).toEqual({ rail: 56, messages: 600 });
  // The third argument lowers the upper limit for this call, so 300 becomes 200.
  expect(clampPaneWidth('messages', 300, 200)).toBe(200);
});

test('a pane can be resized with the mouse and keyboard and keeps its width', async () => {
  await page.viewport(1440, 700);
  await render(
    <WorkspaceShell rail={null} focusEnabled={false}>
      <aside id="folders" className="folder-sidebar">
        <PaneResizeHandle pane="folders" controls="folders" />
      </aside>
    </WorkspaceShell>,
  );
  const handle = page.getByRole('separator', { name: 'Ширина панели папок' });
  const sidebar = () => document.getElementById('folders')?.offsetWidth;
  const drag = (type: string, clientX: number) =>
    handle
      .element()
      .dispatchEvent(new PointerEvent(type, { clientX, pointerId: 1, isPrimary: true, bubbles: true }));
  // The browser captures only real pointers, so the call is replaced.
  (handle.element() as HTMLElement).setPointerCapture = () => {};

  // At 1440 px the folders start at 226, so a move by 40 gives 266.
  drag('pointerdown', 400);
  drag('pointermove', 440);
  await expect.element(handle).toHaveAttribute('aria-valuenow', '266');
  // This would add 1600, but the pane stops at 360.
  drag('pointermove', 2000);
  drag('pointerup', 2000);
  await expect.element(handle).toHaveAttribute('aria-valuetext', '360 пикселей');
  expect(sidebar()).toBe(360);

  // Dispatched pointer events don't move the focus by themselves, so the handle has to take it for
  // the arrow keys to work.
  await expect.element(handle).toHaveFocus();
  await userEvent.keyboard('{ArrowLeft}');
  await expect.element(handle).toHaveAttribute('aria-valuenow', '352');
  expect(localStorage.getItem('velmora-folder-sidebar-width')).toBe('352');

  // This drag is never released. At 800 px the folders are hidden and the handle goes away with
  // them, and the unfinished width must not replace the stored 352.
  drag('pointerdown', 400);
  drag('pointermove', 300);
  await page.viewport(800, 700);
  await expect.element(handle).not.toBeInTheDocument();
  expect(localStorage.getItem('velmora-folder-sidebar-width')).toBe('352');
});
