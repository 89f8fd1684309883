import { expect, test } from 'vitest';
import { ArchiveJobs } from './archive-jobs.ts';

test('a changed folder is due, even if the list before came without its version', () => {
  const jobs = new ArchiveJobs();
  jobs.addAccount('a');
  jobs.addFolders('a', ['INBOX']);
  const dueAfter = (modseqs: (string | undefined)[]) => {
    const [job] = jobs.folders('a').values();
    if (job) job.dueAt = 1_000;
    for (const modseq of modseqs) {
      const version = modseq && { uidValidity: '7', headUid: 5, exists: 5, modseq };
      jobs.noteListed(
        'a',
        [{ path: 'INBOX', name: 'INBOX', specialUse: null, ...(version && { version }) }],
        0,
      );
    }
    return job?.dueAt;
  };
  dueAfter(['1']);
  expect(dueAfter(['1', '1'])).toBe(1_000);
  expect(dueAfter([undefined, '2'])).toBe(0);
});
