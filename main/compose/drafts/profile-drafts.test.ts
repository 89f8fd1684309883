import { expect, test } from 'vitest';
import { testDraft } from '../../../tests/test-draft.ts';
import { removeUnusedAttachments } from './profile-drafts.ts';
import type { StoredDraft } from './stored-draft.ts';

test('attachments that no draft of any user of this computer mentions are deleted', async () => {
  const removed: string[] = [];
  const savedSyncProfiles = { other: { accounts: [], drafts: [testDraft('parked')] } };
  const drafts = [testDraft('kept'), testDraft('parked'), testDraft('unused')];
  const follow = removeUnusedAttachments({
    remove: async (ids) => void removed.push(...ids),
    referencedIds: (all) => new Set(all.map((draft) => (draft as StoredDraft).id)),
  });
  const before = { accounts: [], drafts, savedSyncProfiles };
  await follow(before, { ...before, drafts: [testDraft('kept')] });
  expect(removed).toEqual(['unused']);
});
