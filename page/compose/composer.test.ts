import { afterEach, expect, test, vi } from 'vitest';
import type { DesktopBridge } from '../../shared/bridge/desktop-bridge.ts';
import type { DraftInput } from '../../shared/compose/draft.ts';
import { listedMessage } from '../testing/listed-message.ts';
import { testAccount } from '../testing/scripted-bridge.ts';
import { createComposer } from './composer.ts';

afterEach(() => {
  delete window.velmora;
});

const plan = { index: 0, filename: 'план.pdf', contentType: 'application/pdf', size: 4 };
const message = {
  ...listedMessage(5),
  text: '',
  replyTo: [],
  references: [],
  inReplyTo: '',
  attachments: [plan],
};

test.each([
  'the window is closed',
  'the composer is closed from outside',
  'the composer is closed while they are being attached',
])('a forwarded letter that was begun keeps its attachments, each once, when %s', async (event) => {
  const saves: DraftInput[] = [];
  window.velmora = {
    async saveDraft(input: DraftInput) {
      saves.push(input);
      const files = input.forward ? [{ id: 'plan', filename: plan.filename, size: plan.size }] : [];
      return { ...input, updatedAt: '', attachments: files };
    },
    getSignatureSettings: async () => ({ templates: [], accounts: {}, groups: {}, revision: '' }),
  } as unknown as DesktopBridge;
  let saving: Promise<unknown> | undefined;
  const { session, actions, start } = createComposer(
    { action: { mode: 'forward', message } },
    {
      accounts: () => [testAccount],
      groups: () => [],
      isSignedIn: () => false,
      initialAccountId: undefined,
      onClose: () => {},
      onSaved: () => {},
      onLeft: (last) => {
        saving = last;
      },
    },
  );
  const stop = start();
  const closeWindow = () => window.dispatchEvent(new Event('beforeunload', { cancelable: true }));
  expect(closeWindow()).toBe(true);
  session.edit({ to: 'vera@example.org' });
  if (event === 'the window is closed') expect(closeWindow()).toBe(false);
  if (event.includes('being attached')) void actions.attachChosen();
  if (event.startsWith('the composer')) stop();
  await vi.waitUntil(() => saves.some(({ forward }) => forward));
  await vi.waitUntil(closeWindow);
  stop();
  await saving;
  expect(saves.filter(({ forward }) => forward)).toHaveLength(1);
  expect(saves.at(-1)).toMatchObject({ to: 'vera@example.org', forward: { indices: [0] } });
});
