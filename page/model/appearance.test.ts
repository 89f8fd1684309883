import { expect, test } from 'vitest';
import type { DesktopBridge } from '../../shared/bridge/desktop-bridge.ts';
import { openSharedDocument, scriptedBridge, until } from '../testing/scripted-bridge.ts';
import { initialStateSnapshot } from '../workspace/workspace-state.ts';
import { APPEARANCE_STORAGE_KEY, DEFAULT_APPEARANCE, loadAppearance, saveAppearance } from './appearance.ts';

test.each([
  ['{"scale":97,"theme":"gray"}', { scale: 95, theme: 'gray' }],
  ['{"scale":130}', { scale: 125 }],
  ['{"scale":"big","theme":"blue","focus":"yes"}', { scale: 100, theme: 'dark', focus: false }],
  ['[1]', { theme: 'dark' }],
  ['{broken', { theme: 'dark' }],
])('valid values of the stored appearance %s replace the theme of earlier versions', (stored, expected) => {
  localStorage.setItem('velmora-theme', 'dark');
  localStorage.setItem(APPEARANCE_STORAGE_KEY, stored);
  expect(loadAppearance()).toMatchObject(expected);
});

test('an appearance stored by the page is sent to the program once, followed by each change in order', async () => {
  type Change = Parameters<DesktopBridge['setAppearance']>[0];
  const sent: Change[] = [];
  let stored = initialStateSnapshot.appearance;
  const bridge = scriptedBridge([], {
    getState: async () => ({ ...initialStateSnapshot, ...(stored && { appearance: stored }) }),
    setAppearance: async (change) => {
      sent.push(change);
      const { scale: _, ...defaults } = DEFAULT_APPEARANCE;
      stored = { ...defaults, ...stored, ...change.preferences };
      return stored;
    },
  });
  saveAppearance({ ...DEFAULT_APPEARANCE, theme: 'gray', scale: 110 });
  const { workspace, end } = await openSharedDocument(bridge);
  workspace.changeAppearance({ scale: 90 });
  workspace.changeAppearance({ accent: 'green' });
  workspace.changeAppearance({ theme: 'cosmos', scale: 120 });
  await until(() => sent.length === 3);
  expect(sent).toMatchObject([
    { initialize: true, preferences: { theme: 'gray' } },
    { preferences: { accent: 'green' } },
    { preferences: { theme: 'cosmos' } },
  ]);
  expect(sent.some(({ preferences }) => 'scale' in preferences)).toBe(false);
  await workspace.refreshStateSnapshot();
  expect(workspace.get().appearance).toMatchObject({ theme: 'cosmos', accent: 'green', scale: 120 });
  end();
});
