import type { StoredDraft } from '../main/compose/drafts/stored-draft.ts';

export function testDraft(id: string, changes: Partial<StoredDraft> = {}): StoredDraft {
  return {
    id,
    accountId: 'anna',
    to: 'boris@velmora.test',
    cc: '',
    bcc: '',
    subject: `Письмо ${id}`,
    text: 'Текст',
    updatedAt: '2026-10-05T10:00:00.000Z',
    attachments: [],
    ...changes,
  };
}
