import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { needsLook } from '../../../shared/compose/scheduled-mail.ts';
import { held, lost, refused, unreachable } from '../../../tests/stand-ins/plays.ts';
import { mailConnections } from '../../../tests/sync-service/connections.ts';
import { sharedDrafts } from '../../../tests/sync-service/draft-records.ts';
import { createSyncService, type SyncService } from '../../../tests/sync-service/sync-service.ts';
import { testDraft } from '../../../tests/test-draft.ts';
import { createWritingComputer, EMAIL } from '../../../tests/writing/writing-computer.ts';
import type { ProfileDocument } from '../../profile/profile-document.ts';

/**
 * In milliseconds. It is far more than the steps of 31 seconds with which tests wait for another
 * try, so a few such steps do not make a schedule due.
 */
const HOUR = 60 * 60 * 1000;
/**
 * Spread first into the inputs of the tests, so that a text or an accountId given after it wins.
 */
const letter = { accountId: 'anna', to: 'boris@example.org', subject: 'Смета', text: 'Тайна' };
const signature = {
  blocks: [{ type: 'text' as const, text: 'С уважением, Анна', style: 'normal' as const }],
};

/**
 * Set anew by beforeEach. The helpers below read both variables when they are called, so they work
 * with the folder and the service of the running test.
 */
let folder: string;
let service: SyncService;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'shared-drafts-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  // Fakes nothing but Date. The timers stay real, so the pauses with setTimeout further down
  // really wait, while a schedule an hour away falls due by a jump of the date.
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  service = createSyncService();
});

/** One computer of the person, signed in. */
function startComputer(profile: Partial<ProfileDocument> = {}) {
  // Counts how often the program reports a change. afterMoves waits for the first such call, so a
  // test that uses it a second time has to clear this mock before.
  const accountsChanged = vi.fn();
  // Takes the place of the mail server that this computer sends through itself. A letter that
  // belongs to the service must leave there, and the tests show this by finding no call here.
  const sendMessageHere = vi.fn();
  const computer = createWritingComputer(service, { accountsChanged, mailServer: sendMessageHere, profile });
  // The operations are laid out beside the other members of the program, so that a test calls
  // `here.saveDraft` and `here.tick` alike.
  const { operations, ...program } = computer.program();
  return {
    ...operations,
    ...program,
    profile: computer.profile,
    line: computer.line,
    files: computer.files,
    accountsChanged,
    sendMessageHere,
    // Takes a file through the choice of files as a user would, and returns its id.
    async pickFile(content: string): Promise<string> {
      // The path is the same for every pick, hence the name smeta.txt in the messages that tests
      // expect. A second pick overwrites the first file on disk, so a test that expects both
      // contents also shows that the first was read in time.
      const path = join(folder, 'smeta.txt');
      await writeFile(path, content);
      computer.choose(path);
      const [file] = await operations.selectAttachments();
      return file?.id ?? '';
    },
  };
}
/**
 * The decoded files of all letters that left, in the order of the letters and then of their files.
 * It reads them as text, which suits the contents used here.
 */
const sentFiles = () =>
  service.sentMail.flatMap(({ message }) =>
    message.attachments.map(({ contentBase64 }) => Buffer.from(contentBase64, 'base64').toString()),
  );
/**
 * Moves the date without waiting and without running timers; a negative number sets it back. The
 * step of 31_000 in many tests is one second more than the half minute between two tries to move a
 * draft.
 */
const later = (milliseconds: number) => void vi.setSystemTime(Date.now() + milliseconds);
type Computer = ReturnType<typeof startComputer>;

/** All letters that the computer shows. */
async function shown({ profile, state }: Computer) {
  // Asks for the state before it loads the profile, and puts the local drafts in front. A letter
  // that is listed in both places appears twice, which the checks on texts and ids would notice.
  const { drafts } = await state();
  return [...((await profile.load()).drafts ?? []), ...drafts];
}
/**
 * Sorted, because two computers may list the same drafts in a different order. Equal texts are not
 * merged, so a doubled letter makes the comparison fail.
 */
const textsOf = async (computer: Computer) => (await shown(computer)).map(({ text }) => text).toSorted();

/** The state once everything has moved that can be moved. */
async function afterMoves(computer: Computer) {
  // The first call sets the moves going, the notification tells that something has come of them,
  // and the second call reads the result. If accountsChanged was called earlier and not cleared,
  // the wait ends at once and the result may be too early.
  await computer.state();
  await vi.waitFor(() => expect(computer.accountsChanged).toHaveBeenCalled());
  return computer.state();
}

test('a letter begun on one computer goes on on another, with its files and signature, and leaves once', async () => {
  const [here, there] = [startComputer(), startComputer()];
  const file = await here.pickFile('итого 5');
  const saved = await here.saveDraft({
    ...letter,
    id: crypto.randomUUID(),
    shared: true,
    revision: 0,
    mailSignature: signature,
    attachmentIds: [file],
  });
  // Polls until the draft is seen on the second computer; the error thrown below makes vi.waitFor
  // try again.
  const seen = await vi.waitFor(async () => {
    // On a busy machine it is kept here at first, and follows.
    later(31_000);
    await here.state();
    const [draft] = (await there.state()).drafts;
    if (!draft) throw new Error('it is still on its way');
    return draft;
  });
  const { attachments, mailSignature } = saved;
  expect(seen).toMatchObject({ id: saved.id, text: letter.text, attachments, mailSignature });

  const { id, revision = 0 } = seen;
  // Both computers write on the same revision, 1. The first save raises it to 2, so the second
  // one, still naming 1, has to be refused and must not replace the text written there.
  const edit = { ...letter, id, shared: true, revision, attachmentIds: [file] };
  const next = await there.saveDraft({ ...edit, text: 'Дописано там' });
  await expect(here.saveDraft({ ...edit, text: 'Дописано здесь' })).rejects.toMatchObject({
    code: 'draft_conflict',
  });
  // What was typed is not lost after the refusal: it goes into a draft with a new id and revision
  // 0. `copyFrom` names the original, from which the attached file can be taken.
  const copy = await here.saveDraft({
    ...edit,
    text: 'Дописано здесь',
    id: crypto.randomUUID(),
    revision: 0,
    copyFrom: { id, revision: 1 },
  });
  // The copy may be kept here at first, so the date moves on until the other computer lists both
  // texts.
  await vi.waitFor(async () => {
    later(31_000);
    await here.state();
    expect(await textsOf(there)).toEqual(['Дописано здесь', 'Дописано там']);
  });

  // Names the revision that the edit there returned, 2, since the first save had made 1.
  const send = { ...letter, draftId: id, revision: next.revision ?? 0 };
  // Replaces the delivery of the service to give a receipt with a stored copy. It has to record
  // the letter itself, because the checks below read sentMail.
  service.draftSettings.deliver = async (sent) => {
    service.sentMail.push(sent);
    const result = { messageId: '<1@x>', accepted: [letter.to], rejected: [], sentCopySaved: true };
    return { state: 'sent', result, receipt: { rejectedCount: 0, sentCopySaved: true } };
  };
  await there.sendMessage(send);
  // The recipient is remembered for the account on the computer that sent the letter.
  const { composePreferences } = await there.profile.load();
  expect(composePreferences).toMatchObject([{ accountId: 'anna', recipients: [letter.to] }]);
  // Who presses the same button on the other computer learns that it has left.
  expect(await here.sendMessage(send)).toMatchObject({ warning: 'Письмо отправлено.' });
  await here.sendMessage({ ...letter, draftId: copy.id, revision: 1 });
  // Two letters left, the original and its copy, and both carry the file although it was picked
  // once.
  const contents = service.sentMail.map(({ message }) => message.attachments[0]?.contentBase64);
  expect(contents).toEqual(Array(2).fill(Buffer.from('итого 5').toString('base64')));
  expect(service.malformed).toEqual([]);
});

// `kept` lists the files that the copy can still carry. Once the draft is deleted, its old file
// can't be had from the service; if the file was merely taken out of the draft, it still can.
test.each([
  { change: 'deletes the draft', kept: ['новое'] },
  { change: 'takes its file out', kept: ['старое', 'новое'] },
])(
  'when another device $change, what was typed can be kept with the files that are left',
  async ({ change, kept }) => {
    const [here, there] = [startComputer(), startComputer()];
    const old = await here.pickFile('старое');
    const { id } = await here.saveDraft({ ...letter, shared: true, revision: 0, attachmentIds: [old] });
    // Either change happens behind the back of the first computer, which goes on with revision 1
    // in `copyFrom` below.
    if (change === 'deletes the draft') await there.deleteDraft({ id, revision: 1 });
    else await there.saveDraft({ ...letter, id, shared: true, revision: 1, attachmentIds: [] });
    // Picked after the change on the other device, so this file has never been part of the
    // original. It has to reach the letter in each case.
    const file = await here.pickFile('новое');
    const copy = await here.saveDraft({
      ...letter,
      id: crypto.randomUUID(),
      shared: true,
      revision: 0,
      copyFrom: { id, revision: 1 },
      attachmentIds: [old, file],
    });
    await here.sendMessage({ ...letter, draftId: copy.id });
    // The order follows attachmentIds: the old file comes first where it is left.
    expect(sentFiles()).toEqual(kept);
  },
);

// `drafts` holds the texts in sorted order, as textsOf returns them. The first is what was typed
// offline, and the rest is what the other device left on the service.
test.each([
  { change: 'writes on', drafts: ['В поезде', 'Дописано там'] },
  { change: 'takes the file out', drafts: ['В поезде', 'Дописано там'] },
  { change: 'deletes the draft', drafts: ['В поезде'] },
])(
  'a draft that was written on without a network keeps its files when another device $change',
  async (there) => {
    const [here, other] = [startComputer(), startComputer()];
    const attachmentIds = [await here.pickFile('смета')];
    const { id } = await here.saveDraft({ ...letter, shared: true, revision: 0, attachmentIds });
    // Both computers learn of the draft while the network still works, so the edit below is one of
    // a known draft and not a new letter.
    await Promise.all([here.state(), other.state()]);
    // From here on requests of this computer do not get through, while the other one still reaches
    // the service.
    here.line.later = 'unreached';
    const edit = { ...letter, id, text: 'В поезде', attachmentIds };
    await here.saveDraft({ ...edit, shared: true, revision: 1 });
    if (there.change === 'deletes the draft') await other.deleteDraft({ id, revision: 1 });
    else {
      // An empty list takes the file out of the draft, while the same ids leave it in.
      const files = there.change === 'writes on' ? attachmentIds : [];
      await other.saveDraft({
        ...edit,
        text: 'Дописано там',
        shared: true,
        revision: 1,
        attachmentIds: files,
      });
    }
    here.line.later = 'fine';
    // Back on the network, the text typed offline meets a changed or deleted original. It has to
    // stay a letter beside the other one, neither overwriting it nor being dropped.
    await vi.waitFor(async () => {
      later(31_000);
      expect(await textsOf(here)).toEqual(there.drafts);
    });
    // As many different ids as letters: the two versions must not share one, or an operation on
    // one of them could hit the other.
    expect(new Set((await shown(here)).map((draft) => draft.id)).size).toBe(there.drafts.length);

    // The composer is still open, and knows the draft by its old id.
    await here.saveDraft(edit);
    // What is gone there may have left from another mailbox.
    const isRepeated = there.change === 'deletes the draft';
    // The user's consent to send again is needed where the original is gone, as it may have been
    // sent. With it the letter gets as far as its file, and this is where it fails.
    const sending = here.sendMessage({ ...edit, draftId: id, isRepeated });
    if (there.change !== 'deletes the draft') {
      await sending;
      expect(service.sentMail).toMatchObject([{ message: { text: 'В поезде' } }]);
      expect(sentFiles()).toEqual(['смета']);
    } else {
      // Nobody has the file any more.
      await expect(sending).rejects.toThrow('Файл: smeta.txt');
      // The failed sending leaves the draft in place, and it still names the file, so the user can
      // see what is missing.
      const [draft] = (await here.profile.load()).drafts ?? [];
      expect(draft?.attachments).toMatchObject([{ filename: 'smeta.txt' }]);
      const sendAt = new Date(Date.now() + HOUR).toISOString();
      await expect(here.scheduleDraft({ id, sendAt })).rejects.toThrow('Файл: smeta.txt');
    }
    // Drops the offline text from the expected ones. For the deleted draft slice(1) leaves an
    // empty list, so nothing may have come back to the service.
    expect((await here.state()).drafts.map(({ text }) => text)).toEqual(there.drafts.slice(1));
  },
);

test.each(['the network is gone', 'its sender is now a mailbox of this computer'])(
  'what another device has written over can be kept with its files though %s',
  async (reason) => {
    const here = startComputer();
    const attachmentIds = [await here.pickFile('смета')];
    const { id } = await here.saveDraft({ ...letter, shared: true, revision: 0, attachmentIds });
    // A second computer raises the revision to 2, so the text of the first can't be saved over it
    // and has to become a copy.
    await startComputer().saveDraft({ ...letter, id, text: 'Там', shared: true, revision: 1 });
    const isOffline = reason === 'the network is gone';
    if (isOffline) here.line.later = 'unreached';
    // The copy is asked for in circumstances in which the service can't hold it: the network is
    // down, or the sender is a mailbox that this computer sends from itself. The file must come
    // along in both.
    const copy = await here.saveDraft({
      ...letter,
      accountId: isOffline ? 'anna' : 'own',
      id: crypto.randomUUID(),
      shared: true,
      revision: 0,
      copyFrom: { id, revision: 1 },
      attachmentIds,
    });
    expect(copy).toMatchObject({ text: 'Тайна', attachments: [{ filename: 'smeta.txt' }] });
    here.line.later = 'fine';
    await vi.waitFor(async () => {
      later(31_000);
      expect(await textsOf(here)).toEqual(['Там', 'Тайна'].toSorted());
      const { drafts = [] } = await here.profile.load();
      // With the network back, the copy for the shared mailbox moves and leaves no local draft,
      // while the one for the own mailbox stays. In both cases one file is stored here, neither
      // lost nor doubled.
      expect([drafts.length, here.files.size]).toEqual([isOffline ? 0 : 1, 1]);
    });
    // The file must not just be listed by name: isLost would mark one whose content can't be had
    // any more.
    const own = (await shown(here)).find(({ text }) => text === 'Тайна');
    expect(own?.attachments).toEqual([expect.not.objectContaining({ isLost: true })]);
  },
);

// The large file has 4 letters of 2 bytes, 200 000 times, which makes 1 600 000 bytes. The other
// one is not picked but comes from a message that is forwarded, whose attachment reads "plan".
test.each([
  { file: 'large', content: 'фото'.repeat(200_000) },
  { file: 'forwarded', content: 'plan' },
])(
  'what is typed while a $file file is on its way is stored at once, and leaves with it',
  async ({ file, content }) => {
    const here = startComputer();
    await here.state();
    const id = crypto.randomUUID();
    const source = { accountId: 'anna', folder: 'INBOX', uid: 1, uidValidity: '1' };
    const added =
      file === 'large'
        ? { attachmentIds: [await here.pickFile(content)] }
        : { forward: { source, indices: [0] } };
    // Holds the upload of the file, so that the draft can be edited and sent while it is under
    // way.
    const upload = service.hold('PUT /v1/shared-drafts/{id}/attachments/{fileId}');
    const { attachments } = await here.saveDraft({ ...letter, ...added, id, shared: true, revision: 0 });
    const edit = { ...letter, id, attachmentIds: attachments.map((attachment) => attachment.id) };
    // The edit has to fall between the upload and its release, so the test waits for the held
    // request first.
    await upload.done;
    await here.saveDraft({ ...edit, text: 'Дописано' });
    // Checked before the release: the typed text must be in the profile without waiting for the
    // file.
    expect((await here.profile.load()).drafts).toMatchObject([{ text: 'Дописано' }]);
    // The sending starts while the upload still hangs and is awaited after the release. Awaiting
    // it here would block the test, because the letter can't leave without its file.
    const sending = here.sendMessage({ ...edit, text: 'Дописано', draftId: id });
    upload.release();
    await sending;
    expect(service.sentMail).toMatchObject([{ message: { text: 'Дописано' } }]);
    expect(sentFiles()).toEqual([content]);
    expect((await here.state()).drafts).toEqual([]);
  },
);

// The last three cases hang on the same request and differ in what happens next: the program
// carries on, is started anew from its stored profile, or is told to send.
test.each([
  { hanging: 'GET /v1/shared-drafts', end: 'goes on' },
  { hanging: 'PUT /v1/shared-drafts/{id}', end: 'goes on' },
  { hanging: 'PUT /v1/shared-drafts/{id}', end: 'is killed' },
  { hanging: 'PUT /v1/shared-drafts/{id}', end: 'sends the letter' },
])(
  'what is typed while $hanging hangs is stored here at once, and the program $end',
  async ({ hanging, end }) => {
    const here = startComputer();
    const { id } = await here.saveDraft({ ...letter, shared: true, revision: 0 });
    const edit = { ...letter, id, attachmentIds: [] };
    // Set after the first save, which goes through and gives revision 1. What hangs is a request
    // of the saves that follow.
    const request = service.hold(hanging);
    await here.saveDraft({ ...edit, text: 'Дописано', shared: true, revision: 1 });
    // Without `shared` and `revision`, as a composer saves a draft that it now knows as a local
    // one. Both saves have to return although the request is still held.
    await here.saveDraft({ ...edit, text: 'Дописано, дальше' });
    // Loaded before the release, so it shows what would survive if the program ended at this
    // moment.
    const stored = await here.profile.load();
    expect(stored.drafts).toMatchObject([{ id, text: 'Дописано, дальше' }]);

    if (end === 'sends the letter') {
      // Not awaited until the request is released. The letter has to leave with the last text, not
      // with the one in the hanging request.
      const sending = here.sendMessage({ ...edit, draftId: id });
      request.release();
      await sending;
      expect(service.sentMail).toMatchObject([{ message: { text: 'Дописано, дальше' } }]);
      expect((await startComputer().state()).drafts).toEqual([]);
      return;
    }
    request.release();
    // The copy of the stored profile stands for a restart. Cloning keeps changes that the first
    // program still makes out of the profile of the second.
    const program = end === 'is killed' ? startComputer(structuredClone(stored)) : here;
    await vi.waitFor(async () => {
      later(31_000);
      await program.state();
      expect((await program.profile.load()).drafts).toEqual([]);
    });
    // A fresh computer sees what the service has: one draft with the same id and the last text,
    // even though two saves were made meanwhile.
    expect((await startComputer().state()).drafts).toMatchObject([{ id, text: 'Дописано, дальше' }]);
    if (end === 'is killed') return;

    // The composer is still open. What another device has written meanwhile is not written over.
    const saved = await here.saveDraft({ ...edit, text: 'Готово' });
    expect(saved).toMatchObject({ id, text: 'Готово', shared: true });
  },
);

test.each(['sent', 'scheduled', 'deleted'] as const)(
  'a letter that is %s in the moment in which it moves to the service is so there, once',
  async (end) => {
    const here = startComputer();
    // Saved without `shared`, so the draft begins here. The state asked for below sets its move
    // going, and the move is then held.
    const { id } = await here.saveDraft(letter);
    const move = service.hold('PUT /v1/shared-drafts/{id}');
    await here.state();
    await move.done;
    const sendAt = new Date(Date.now() + HOUR).toISOString();
    // Picks one of three actions and starts it at once. Its promise is awaited after the release,
    // since the action may have to wait for the move.
    const asked = {
      sent: () => here.sendMessage({ ...letter, draftId: id, revision: 0 }),
      scheduled: () => here.scheduleDraft({ id, sendAt }),
      deleted: () => here.deleteDraft(id),
    }[end]();
    move.release();
    await asked;
    // Whatever was asked for, no draft may be left in the profile. The next checks then count the
    // letters sent and the schedules.
    expect((await here.profile.load()).drafts).toEqual([]);
    expect(service.sentMail).toHaveLength(end === 'sent' ? 1 : 0);
    expect(here.sendMessageHere).not.toHaveBeenCalled();
    expect(await here.listScheduledMail()).toHaveLength(end === 'scheduled' ? 1 : 0);
    const { drafts } = await startComputer().state();
    // A scheduled letter is still among the drafts of the service, marked sharedScheduled, so it
    // is left out. Any other draft would be a leftover of the move.
    expect(drafts.filter(({ sharedScheduled }) => !sharedScheduled)).toEqual([]);
  },
);

test('a letter whose schedule was stored without an answer waits for its confirmation, and leaves once', async () => {
  const here = startComputer();
  const { id } = await here.saveDraft({ ...letter, shared: true, revision: 0 });
  // The schedule is stored on the service, but this computer does not hear of it. As the list of
  // schedules is unreachable too, it can't find out either.
  service.next('POST /v1/shared-drafts/{id}/schedule', lost);
  const silent = service.always('GET /v1/shared-drafts/schedule', unreachable());
  const sendAt = new Date(Date.now() + HOUR).toISOString();
  await here.scheduleDraft({ id, sendAt, revision: 1 });
  // The empty object matches whatever the transfer contains, but there has to be one. It keeps the
  // letter from being treated as unscheduled while nobody knows whether the service has it.
  expect((await here.profile.load()).scheduledMail).toMatchObject([{ draftId: id, cloudTransfer: {} }]);
  // Cancelling here could not stop a job on the service, so it is refused until the transfer is
  // settled.
  await expect(here.cancelScheduledMail(id)).rejects.toThrow('Письмо переносится');

  silent();
  // The transfer is part of the profile, so a program that is started anew can finish it.
  const restarted = startComputer(structuredClone(await here.profile.load()));
  await afterMoves(restarted);
  expect(await restarted.listScheduledMail()).toMatchObject([{ shared: true, status: 'pending' }]);
  service.advance(HOUR);
  await service.sendDueDrafts(service.user(EMAIL));
  // The letter is past its time on this computer as well, and this round must not send it a second
  // time.
  await restarted.tick();
  expect(service.sentMail).toHaveLength(1);
});

test('a save whose answer was lost is no conflict', async () => {
  const here = startComputer();
  const id = crypto.randomUUID();
  // The save reaches the service, its answer does not, and the request that could have cleared
  // this up fails as well. The draft is therefore kept here, which shows in the missing `shared`.
  service.next('PUT /v1/shared-drafts/{id}', lost);
  service.next('GET /v1/shared-drafts/{id}', unreachable());
  expect(await here.saveDraft({ ...letter, id, shared: true, revision: 0 })).not.toHaveProperty('shared');
  await here.saveDraft({ ...letter, id, text: 'Дальше' });
  await vi.waitFor(async () => {
    later(31_000);
    // The lost save made revision 1 and the later text makes 2, under the same id. If the program
    // took its own save for a foreign one, there would be a conflict or a second draft.
    expect(await here.state()).toMatchObject({ drafts: [{ id, revision: 2, text: 'Дальше' }] });
  });
  expect((await here.profile.load()).drafts).toEqual([]);
});

test('a draft written on without a network is kept here, and goes on where it was begun, with its files', async () => {
  const here = startComputer();
  const old = await here.pickFile('старое');
  const begun = await here.saveDraft({ ...letter, shared: true, revision: 0, attachmentIds: [old] });
  const { id } = begun;
  // Applies to all requests until the returned function is called.
  const restore = service.always('*', unreachable());
  const file = await here.pickFile('новое');
  const edit = { ...letter, id, attachmentIds: [old, file] };
  const kept = await here.saveDraft({ ...edit, text: 'В поезде', shared: true, revision: 1 });
  // The file that is already on the service and the one picked offline are both listed, in the
  // order asked for.
  expect(kept).toMatchObject({ text: 'В поезде', attachments: [{ id: old }, { id: file }] });
  const newOne = await here.saveDraft({ ...letter, text: 'Новое письмо', shared: true, revision: 0 });
  await here.saveDraft({ ...edit, text: 'В поезде, дальше' });
  const texts = async () => {
    const { drafts: local = [] } = await here.profile.load();
    return [...local, ...(await here.state()).drafts].map(({ text }) => text);
  };
  // Two texts and no third: the version that the service still has of the first letter must not be
  // listed beside the newer one kept here.
  expect(await texts()).toEqual(['В поезде, дальше', 'Новое письмо']);

  restore();
  later(31_000);
  await vi.waitFor(async () => {
    await here.state();
    expect((await here.profile.load()).drafts).toEqual([]);
  });
  expect((await startComputer().state()).drafts).toHaveLength(2);
  expect((await texts()).toSorted()).toEqual(['В поезде, дальше', 'Новое письмо']);
  // The offline saves arrive as one, so revision 1 becomes 2.
  expect(await here.getSharedDraft(id)).toMatchObject({ id, revision: 2 });

  // The next tunnel, with the composer still open; then the letter is sent at once.
  const again = service.always('*', unreachable());
  await here.saveDraft({ ...edit, text: 'Готово', shared: true, revision: 2 });
  again();
  // Sent directly after the network is back, without a round that would move the edit first. The
  // letter has to carry the text typed offline.
  await here.sendMessage({ ...edit, text: 'Готово', draftId: id });
  // The draft begun offline can still be deleted under the id it was given then, although it has
  // moved since. Its move made revision 1.
  await here.deleteDraft({ id: newOne.id, revision: 1 });
  const [sent] = service.sentMail;
  // Two empty objects ask for two attachments, whatever their members are.
  expect(sent?.message).toMatchObject({ text: 'Готово', attachments: [{}, {}] });
  expect((await startComputer().state()).drafts).toEqual([]);
  expect(service.malformed).toEqual([]);
});

test.each(['disconnected the mailbox', 'ended the session'])(
  'what is written on after another device has %s is kept here',
  async (change) => {
    const here = startComputer();
    const file = await here.pickFile('итого 5');
    const { id } = await here.saveDraft({ ...letter, shared: true, revision: 0, attachmentIds: [file] });
    if (change === 'ended the session') service.always('*', refused(401));
    else {
      // Changes the profile of this computer alone. A disconnected mailbox has no owned
      // connection, so its drafts have no place on the service any more.
      await here.profile.mutate(({ accounts: [account] }) => {
        if (account?.cloudConnection) account.cloudConnection.status = 'disconnected';
      });
    }
    await here.state();
    const edit = { ...letter, id, text: 'Дописано', attachmentIds: [file] };
    expect(await here.saveDraft({ ...edit, shared: true, revision: 1 })).toMatchObject({ text: 'Дописано' });
    await here.saveDraft({ ...edit, text: 'Готово' });
    // The draft keeps its id, so the open composer goes on with it, and the second save replaces
    // the first instead of adding a draft.
    expect((await here.profile.load()).drafts).toMatchObject([
      { id, text: 'Готово', attachments: [{ id: file }] },
    ]);
    // Deleting has to work without the service too; a rejection would fail the test.
    await here.deleteDraft(id);
  },
);

test('a letter whose mailbox another device has disconnected is refused for that, and stays a draft', async () => {
  const here = startComputer();
  const { id } = await here.saveDraft({ ...letter, shared: true, revision: 0 });
  const user = service.findUser(EMAIL);
  const [connection] = user ? mailConnections(user).values() : [];
  // Changes the record of the service itself, so this computer still believes the mailbox to be
  // connected and learns of it from the refusal.
  Object.assign(connection ?? {}, { status: 'disconnected' });
  const sending = here.sendMessage({ ...letter, draftId: id, revision: 1 });
  await expect(sending).rejects.toThrow('Ящик отключён.');
  // The refused letter must go back to being an ordinary draft, not stay marked as being sent.
  expect((await here.state()).drafts).toMatchObject([{ id }]);
});

// A 404 means that the service keeps no shared drafts, which is no error but an empty, disabled
// state. A 500 says nothing about the drafts, so the known one stays listed and the error is shown
// with it.
test.each([
  { status: 404, enabled: false, count: 0, error: undefined },
  { status: 500, enabled: true, count: 1, error: 'Не удалось обновить общие черновики. Повторите попытку.' },
])('a list answered with $status', async ({ status, enabled, count, error }) => {
  const here = startComputer();
  await here.saveDraft({ ...letter, shared: true, revision: 0 });
  service.next('GET /v1/shared-drafts', refused(status));
  const state = await here.state();
  expect([state.enabled, state.drafts.length, state.error]).toEqual([enabled, count, error]);
});

test('a draft that was sealed with another key hides no other, is not written over, and can be deleted', async () => {
  const here = startComputer();
  const { id } = await here.saveDraft({ ...letter, shared: true, revision: 0 });
  await here.saveDraft({ ...letter, text: 'Читается', shared: true, revision: 0 });
  const sealed = sharedDrafts(service.user(EMAIL)).drafts.get(id);
  // Puts 100 equal bytes in place of the sealed text, which the key of the person can't open.
  if (sealed) sealed.ciphertext = Buffer.alloc(100, 1).toString('base64');
  // A new computer has no readable copy from earlier and must open what the service sends.
  const other = startComputer();
  const { drafts } = await other.state();
  // The empty text is that of the notice shown in place of the draft, and it sorts first. The
  // readable draft must be listed as well.
  expect(drafts.map(({ text }) => text).toSorted()).toEqual(['', 'Читается']);
  expect(drafts.find((draft) => draft.id === id)?.subject).toContain('Не удалось расшифровать');
  // Revision 1 is the current one, so this is no conflict. The save is refused because it would
  // destroy a text that another key may still open.
  const saving = other.saveDraft({ ...letter, id, text: 'Поверх', shared: true, revision: 1 });
  await expect(saving).rejects.toThrow('Не удалось расшифровать');
  await other.deleteDraft({ id, revision: 1 });
  expect(await textsOf(other)).toEqual(['Читается']);
});

test('the page does not wait for a slow list, and is told when it has come', async () => {
  const here = startComputer();
  // The list gets its answer only after the release, so the first state below has to come without
  // it.
  const list = held();
  service.next('GET /v1/shared-drafts', list.play);
  expect((await here.state()).enabled).toBe(false);
  expect(here.accountsChanged).not.toHaveBeenCalled();
  list.release();
  // Called exactly once: more calls for one list would make the page load again for nothing.
  await vi.waitFor(() => expect(here.accountsChanged).toHaveBeenCalledOnce());
  expect((await here.state()).ids).toEqual(['anna']);
});

test('only a letter that has left is answered with nothing, not one that was deleted', async () => {
  const [here, there] = [startComputer(), startComputer()];
  const sent = await here.saveDraft({ ...letter, shared: true, revision: 0 });
  await here.sendMessage({ ...letter, draftId: sent.id, revision: 1 });
  // This computer did not send the letter, and learns from the empty answer that it has left. For
  // the deleted draft below it gets an error instead.
  expect(await there.getSharedDraft(sent.id)).toBeUndefined();
  const deleted = await here.saveDraft({ ...letter, shared: true, revision: 0 });
  await here.deleteDraft({ id: deleted.id, revision: 1 });
  await expect(there.getSharedDraft(deleted.id)).rejects.toThrow('Черновик больше недоступен.');
});

test('a shared letter can be scheduled, moved and taken back', async () => {
  const here = startComputer();
  const { id } = await here.saveDraft({ ...letter, shared: true, revision: 0 });
  const inHours = (hours: number) => new Date(Date.now() + hours * HOUR).toISOString();
  // The address has no dot after the @, which the check at scheduling refuses, though a draft may
  // be saved with it.
  const unfinished = await here.saveDraft({ ...letter, to: 'boris@example', shared: true, revision: 0 });
  await expect(here.scheduleDraft({ id: unfinished.id, sendAt: inHours(1), revision: 1 })).rejects.toThrow(
    'Укажите корректный email',
  );
  await here.deleteDraft({ id: unfinished.id, revision: 1 });
  await here.scheduleDraft({ id, sendAt: inHours(1), revision: 1 });
  const [row] = await here.listScheduledMail();
  expect(row).toMatchObject({ draftId: id, subject: 'Смета', status: 'pending', accountId: 'anna' });
  // The row carries the ids that later changes have to name. The defaults satisfy the types in
  // case there is no row, which the check above excludes.
  const { operationId = '', scheduleRevision = 0 } = row ?? {};
  const change = { draftId: id, operationId, revision: 1, scheduleRevision };
  await here.rescheduleScheduledMail({ ...change, sendAt: inHours(2) });
  // Rescheduling has raised scheduleRevision by one, so the number from the old row is refused.
  // The next call names the new one and succeeds.
  await expect(here.cancelScheduledMail(change)).rejects.toMatchObject({ code: 'draft_conflict' });
  await here.cancelScheduledMail({ ...change, scheduleRevision: scheduleRevision + 1 });
  // Scheduling, moving and cancelling are no saves of the text: the draft is back with revision 1.
  expect((await here.state()).drafts).toMatchObject([{ id, revision: 1 }]);
});

test('a service that schedules nothing says so, and the letter stays where it is', async () => {
  service.draftSettings.managedImapScheduling = false;
  const here = startComputer();
  // Has no recipient either, so the test also shows that the missing schedule of the service is
  // reported before the missing address.
  const { id } = await here.saveDraft({ ...letter, to: '', shared: true, revision: 0 });
  const sendAt = new Date(Date.now() + HOUR).toISOString();
  const refusal = 'Отправка по расписанию недоступна на этом сервере.';
  await expect(here.scheduleDraft({ id, sendAt, revision: 1 })).rejects.toThrow(refusal);
  // The refusal must not leave a local copy behind that would then wait for its time here.
  expect((await here.profile.load()).drafts ?? []).toEqual([]);
});

test('a letter that was refused at its time needs no look any more once it is sent by hand', async () => {
  const here = startComputer();
  const { id } = await here.saveDraft({ ...letter, shared: true, revision: 0 });
  await here.scheduleDraft({ id, sendAt: new Date(Date.now() + HOUR).toISOString(), revision: 1 });
  // Kept so that the delivery works again when the letter is sent by hand below. In between, the
  // service rejects it at its time.
  const { deliver } = service.draftSettings;
  service.draftSettings.deliver = async () => ({ state: 'rejected' });
  service.advance(HOUR);
  await service.sendDueDrafts(service.user(EMAIL));
  service.draftSettings.deliver = deliver;
  const needLook = async () => (await here.listScheduledMail()).filter(needsLook).length;
  later(31_000);
  // The refused job is listed and asks for attention. Once the draft counts as sent,
  // sharedSchedules drops the job and the number falls to 0.
  expect(await needLook()).toBe(1);
  await here.sendMessage({ ...letter, draftId: id, revision: 1 });
  expect(await needLook()).toBe(0);
});

test('after a refusal the schedule is the one that the other computer has made', async () => {
  const here = startComputer();
  const there = startComputer();
  const { id } = await here.saveDraft({ ...letter, shared: true, revision: 0 });
  const inHours = (hours: number) => new Date(Date.now() + hours * HOUR).toISOString();
  await here.scheduleDraft({ id, sendAt: inHours(1), revision: 1 });
  // Both computers act on this one row. Whoever comes second names a scheduleRevision that is out
  // of date.
  const [{ operationId = '', scheduleRevision = 0 } = {}] = await here.listScheduledMail();
  const change = { draftId: id, operationId, revision: 1, scheduleRevision };
  const moved = inHours(5);
  await there.rescheduleScheduledMail({ ...change, sendAt: moved });
  const refused = here.rescheduleScheduledMail({ ...change, sendAt: inHours(2) });
  await expect(refused).rejects.toMatchObject({ code: 'draft_conflict' });
  // The refused change has to bring the list up to date: it shows the five hours set there, not
  // the two asked for here nor the old one.
  expect(await here.listScheduledMail()).toMatchObject([{ sendAt: moved }]);
});

test('a letter that another device writes on while it is scheduled stays one letter', async () => {
  const here = startComputer();
  const there = startComputer();
  const { id } = await here.saveDraft({ ...letter, shared: true, revision: 0 });
  // Saves on the other computer first and lets the service handle the request afterwards. The
  // draft then has revision 2 while the request names 1.
  service.next('POST /v1/shared-drafts/{id}/schedule', async (answer) => {
    await there.saveDraft({ ...letter, id, text: 'Дописано там', shared: true, revision: 1 });
    return answer();
  });
  const sendAt = new Date(Date.now() + HOUR).toISOString();
  const refusal = expect.objectContaining({ code: 'draft_conflict' });
  await expect(here.scheduleDraft({ id, sendAt, revision: 1 })).rejects.toEqual(refusal);
  expect(await here.getSharedDraft(id)).toMatchObject({ text: 'Дописано там' });
  // The conflict must not make this computer keep its own version as a second letter.
  expect((await here.profile.load()).drafts).toEqual([]);
});

test('without a signed-in person nothing is asked for, and local drafts work as ever', async () => {
  // An empty `sync` means that nobody is signed in.
  const here = startComputer({ sync: {} });
  expect(await here.state()).toMatchObject({ enabled: false, ids: [], drafts: [] });
  const { id } = await here.saveDraft(letter);
  const other = { ...letter, id: crypto.randomUUID(), shared: true, revision: 0 };
  await expect(here.saveDraft(other)).rejects.toThrow('Операция с общим черновиком не выполнена.');
  await here.deleteDraft(id);
  // Neither the state nor any of the saves and deletions may have reached for the service.
  expect(service.requests).toEqual([]);
});

test('local drafts move to the service whole, and stay here for recovery', async () => {
  const here = startComputer({ drafts: [] });
  // While the list is answered with 404 the service counts as having no drafts, so the letter
  // below is kept as a local one.
  const stopped = service.always('GET /v1/shared-drafts', refused(404));
  await here.state();
  const file = await here.pickFile('итого 5');
  const { id } = await here.saveDraft({ ...letter, mailSignature: signature, attachmentIds: [file] });
  stopped();
  later(20_000);

  // The first try ends after the copy is stored and before this computer knows.
  service.next('PUT /v1/shared-drafts/{id}', lost);
  service.next('GET /v1/shared-drafts/{id}', unreachable());
  // The copy is on the service, but its confirmation is missing. The draft has to stay here with
  // an error, because removing it could lose the only version this computer is sure of.
  const failed = await afterMoves(here);
  expect(failed.error).toContain('Некоторые локальные черновики пока не перенесены.');
  expect((await here.profile.load()).drafts).toHaveLength(1);

  // Forgets the notification of the first try, since afterMoves would otherwise return before the
  // second has ended.
  here.accountsChanged.mockClear();
  later(31_000);
  const { drafts, error } = await afterMoves(here);
  expect(error).toBeUndefined();
  // One draft and not two: the second try recognises the copy that the first one left.
  expect(drafts).toMatchObject([{ text: 'Тайна', mailSignature: signature, attachments: [{ id: file }] }]);
  expect((await here.profile.load()).drafts).toEqual([]);
  expect(await here.listDraftRecovery()).toMatchObject([{ id, subject: 'Смета', attachmentCount: 1 }]);

  // The composer may have been open all the time.
  const typed = { ...letter, id, text: 'Ещё', attachmentIds: [file] };
  // The old local id still leads to the moved draft, so the composer needs no new id and does not
  // create another letter.
  expect(await here.saveDraft(typed)).toMatchObject({ text: 'Ещё', shared: true });
  const copyFrom = { id, revision: 0 };
  const copy = await here.saveDraft({
    ...typed,
    id: crypto.randomUUID(),
    shared: true,
    revision: 0,
    copyFrom,
  });
  // The size is in bytes: five Cyrillic letters of 2 bytes, a space and a digit make 12.
  expect(copy).toMatchObject({ text: 'Ещё', attachments: [{ size: 12 }] });

  await here.restoreDraftRecovery(id);
  await vi.waitFor(async () => {
    later(31_000);
    await here.state();
    // keepLocal holds the restored draft back from moving again, which is why it is still here
    // after more rounds.
    expect((await here.profile.load()).drafts).toMatchObject([{ id, keepLocal: true }]);
  });
  // What became of it on the service is another letter.
  await here.deleteDraft(id);
  await here.state();
  later(16_000);
  // The moved draft and its copy are left. Deleting the restored one must not take away the letter
  // on the service that came from it.
  expect((await here.state()).drafts).toHaveLength(2);
  expect(service.malformed).toEqual([]);
});

test.each([
  { what: 'moves as it is now', there: undefined, texts: ['Дописано здесь'] },
  { what: 'stays beside what another device made of it', there: 'Там', texts: ['Дописано здесь', 'Там'] },
])('a draft that was written on after a move that did not end $what', async ({ there, texts }) => {
  const here = startComputer({ drafts: [testDraft('one')] });
  // The copy is stored but the answer is lost; the first look for it finds nothing and the second
  // gets no answer. The program therefore can't tell whether the draft has moved.
  service.next('PUT /v1/shared-drafts/{id}', lost);
  service.next('GET /v1/shared-drafts/{id}', refused(404));
  service.next('GET /v1/shared-drafts/{id}', unreachable());
  await afterMoves(here);
  await here.saveDraft({ ...letter, id: 'one', text: 'Дописано здесь' });
  // In the second case another device raises the copy to revision 2, so the text written here may
  // not replace it.
  if (there) {
    const other = startComputer();
    const [{ id = '' } = {}] = (await other.state()).drafts;
    await other.saveDraft({ ...letter, id, text: there, shared: true, revision: 1 });
  }
  here.accountsChanged.mockClear();
  later(31_000);
  const { drafts, error } = await afterMoves(here);
  const { drafts: local = [] } = await here.profile.load();
  // Local drafts come first, then those of the service, so the order of the expected texts matters
  // here.
  expect([...local, ...drafts].map(({ text }) => text)).toEqual(texts);
  expect(error).toBeUndefined();
});

test.each(['goes on', 'sends it', 'deletes it'])(
  'an old draft file on a second computer changes nothing on the first, which %s',
  async (end) => {
    const first = startComputer({ drafts: [testDraft('one', { text: 'Новое' })] });
    const [draft] = (await afterMoves(first)).drafts;
    const { id = '', revision = 0 } = draft ?? {};
    if (end === 'sends it') await first.sendMessage({ ...letter, draftId: id, revision });
    if (end === 'deletes it') await first.deleteDraft({ id, revision });
    const kept = end === 'goes on' ? ['Новое'] : [];

    // What came in a file keeps its id.
    const fromFile = { drafts: [testDraft('one', { text: 'Старое' })] };
    const deletesAtOnce = startComputer(fromFile);
    // Deletes the old draft before this computer has heard from the service. That must not delete
    // the newer letter moved by the first one.
    await deletesAtOnce.deleteDraft('one');
    // A real pause of 20 milliseconds, in which requests that are still under way can do their
    // harm before the next computer starts.
    await setTimeout(20);
    const second = startComputer(fromFile);
    await afterMoves(second);
    expect(await textsOf(second)).toEqual([...kept, 'Старое']);
    const [old] = (await second.profile.load()).drafts ?? [];
    // After the old version is deleted, a fresh computer checks that the service holds just what
    // the first one left there.
    await second.deleteDraft(old?.id ?? '');
    expect((await startComputer().state()).drafts.map(({ text }) => text)).toEqual(kept);
  },
);

test('a draft that is deleted after a move that did not end does not come back', async () => {
  const here = startComputer({ drafts: [testDraft('one')] });
  service.next('PUT /v1/shared-drafts/{id}', lost);
  service.next('GET /v1/shared-drafts/{id}', refused(404));
  service.next('GET /v1/shared-drafts/{id}', unreachable());
  await afterMoves(here);
  const restore = service.always('*', unreachable());
  // The deletion is made offline, so the half-moved copy can't be removed yet. It must neither be
  // listed here meanwhile nor survive once the network is back.
  await here.deleteDraft('one');
  expect((await here.state()).drafts).toEqual([]);
  restore();
  await vi.waitFor(async () => {
    later(31_000);
    expect((await here.state()).drafts).toEqual([]);
    expect((await startComputer().state()).drafts).toEqual([]);
  });
});

/**
 * A function, so that sendAt is counted from the clock of the test that calls it. The changes are
 * spread last and replace members of the schedule, not of the draft.
 */
const scheduled = (changes = {}) => ({
  drafts: [testDraft('one')],
  scheduledMail: [
    {
      draftId: 'one',
      accountId: 'anna',
      subject: 'Письмо',
      status: 'pending' as const,
      sendAt: new Date(Date.now() + HOUR).toISOString(),
      ...changes,
    },
  ],
});

test('a scheduled letter moves with its schedule and leaves once, though answers are lost', async () => {
  const here = startComputer(scheduled());
  service.next('POST /v1/shared-drafts/{id}/schedule', lost);
  // Lets the first request for the list of schedules through; the second, which could confirm the
  // lost one, fails.
  service.next('GET /v1/shared-drafts/schedule', (answer) => answer());
  service.next('GET /v1/shared-drafts/schedule', unreachable());
  await afterMoves(here);
  expect((await here.profile.load()).scheduledMail).toMatchObject([
    { cloudTransfer: { ownerId: service.user(EMAIL).id } },
  ]);
  // The letter keeps its row under the local id while the transfer is open, so it does not vanish
  // from the list.
  expect(await here.listScheduledMail()).toMatchObject([{ draftId: 'one', transferPending: true }]);

  here.accountsChanged.mockClear();
  later(31_000);
  await afterMoves(here);
  expect(await here.listScheduledMail()).toMatchObject([{ shared: true, status: 'pending' }]);
  // The list on the screen may still show it as a letter of this computer.
  await expect(here.cancelScheduledMail('one')).rejects.toMatchObject({ code: 'draft_conflict' });
  // An hour past its time. Both the computer and the service have had it in their lists by now,
  // and one letter may leave.
  later(2 * HOUR);
  await here.tick();
  await here.state();
  expect(service.sentMail).toHaveLength(1);
  expect(here.sendMessageHere).not.toHaveBeenCalled();
  const { composePreferences } = await here.profile.load();
  // The service has sent the letter, yet this computer still learns the recipient for its
  // suggestions.
  expect(composePreferences).toMatchObject([{ recipients: [testDraft('one').to] }]);
});

test.each([
  {
    what: 'the service refuses it',
    prepare: () =>
      service.next('PUT /v1/shared-drafts/{id}', refused(413, { error: 'draft_quota_exceeded' })),
    wait: 0,
  },
  {
    what: 'its time has passed without an answer',
    // No schedule request gets an answer. Two hours later the time of the letter, one hour ahead,
    // and the five minutes of grace have both passed.
    prepare: () => service.always('POST /v1/shared-drafts/{id}/schedule', unreachable()),
    wait: 2 * HOUR,
  },
])('a scheduled letter that can not move is given back: $what', async ({ prepare, wait }) => {
  const here = startComputer(scheduled());
  prepare();
  await afterMoves(here);
  later(wait);
  await here.tick();
  const [row] = await here.listScheduledMail();
  // The letter is neither sent nor dropped: it is marked for the user, who has to look whether the
  // service has sent it.
  expect(row).toMatchObject({ status: 'attention', note: expect.stringContaining('требует проверки') });
  // Cancelling works now, unlike during an open transfer.
  await here.cancelScheduledMail('one');
});

test.each([
  { there: 'sends it', status: 'attention', leaves: 0 },
  { there: 'goes on writing', status: 'attention', leaves: 0 },
  { there: 'does nothing', status: 'sent', leaves: 1 },
])(
  'a letter that falls due while this computer is offline, and another one $there',
  async ({ there, status, leaves }) => {
    const [here, other] = [startComputer(), startComputer()];
    const file = await here.pickFile('смета');
    const edit = { ...letter, attachmentIds: [file], shared: true };
    const { id } = await here.saveDraft({ ...edit, revision: 0 });
    await other.state();
    // Removes the stored contents of the files here, so the letter can get its attachment from the
    // service alone.
    here.files.clear();
    here.line.later = 'unreached';
    await here.saveDraft({ ...edit, id, text: 'В поезде', revision: 1 });
    // Without a revision and without a network, so the schedule is kept here together with the
    // text typed offline.
    await here.scheduleDraft({ id, sendAt: new Date(Date.now() + HOUR).toISOString() });
    if (there === 'sends it') await other.sendMessage({ ...letter, draftId: id, revision: 1 });
    if (there === 'goes on writing') await other.saveDraft({ ...edit, id, text: 'Там', revision: 1 });

    later(2 * HOUR);
    await here.tick();
    // Overdue by an hour but still waiting: being offline is no failure of the letter.
    expect(await here.listScheduledMail()).toMatchObject([{ status: 'pending' }]);
    here.line.later = 'fine';
    // The own mail server would accept the letter. That it is not called afterwards is therefore a
    // decision of the program, not a failure.
    here.sendMessageHere.mockResolvedValue({ accepted: [letter.to], rejected: [] });
    later(HOUR);
    await here.tick();
    expect(await here.listScheduledMail()).toMatchObject([{ status }]);
    expect(here.sendMessageHere).not.toHaveBeenCalled();
    // Counted by text, because the other computer may have sent its own version of the same
    // letter.
    const sent = service.sentMail.filter(({ message }) => message.text === 'В поезде');
    expect(sent).toHaveLength(leaves);
    if (leaves === 0) return;
    expect(sentFiles()).toEqual(['смета']);
    later(HOUR);
    expect((await other.state()).drafts).toEqual([]);
  },
);

test('a letter that another device has sent from its half-moved copy is not sent here as well', async () => {
  const [here, other] = [startComputer({ drafts: [testDraft('one')] }), startComputer()];
  service.next('PUT /v1/shared-drafts/{id}', lost);
  service.next('GET /v1/shared-drafts/{id}', refused(404));
  service.next('GET /v1/shared-drafts/{id}', unreachable());
  await afterMoves(here);
  // The other computer sees the half-moved copy under the id of the service, while this one still
  // knows the draft as "one".
  const [copy] = (await other.state()).drafts;
  await other.sendMessage({ ...letter, draftId: copy?.id ?? '', revision: 1 });
  // The draft looks unsent here, so the program has to ask the service before it sends. The code
  // tells the page to ask the user.
  await expect(here.sendMessage({ ...letter, draftId: 'one' })).rejects.toMatchObject({
    code: 'mail_delivery_unconfirmed',
  });
  expect(here.sendMessageHere).not.toHaveBeenCalled();
  expect(service.sentMail).toHaveLength(1);
});

test('a letter that was to move to a mailbox that is gone is given back as soon as the disk has room', async () => {
  // The connection in this transfer is not that of the account, so the letter counts as stranded
  // and can't be confirmed any more.
  const cloudTransfer = {
    ownerId: 'anna',
    connectionId: 'gone',
    operationId: crypto.randomUUID(),
  };
  const here = startComputer(scheduled({ cloudTransfer }));
  // Makes one write of the profile fail. The first round has to report it, and the second must
  // find the letter still to be given back.
  here.profile.failure = new Error('disk full');
  await expect(here.tick()).rejects.toThrow('disk full');
  await here.tick();
  expect(await here.listScheduledMail()).toMatchObject([{ status: 'attention' }]);
});

test('a clock that was set back does not hide what other devices write', async () => {
  const [here, there] = [startComputer(), startComputer()];
  await here.state();
  await there.saveDraft({ ...letter, shared: true, revision: 0 });
  // An hour back, the last list seems to come from the future. Its age must not be taken as fresh
  // until the clock has caught up.
  later(-HOUR);
  expect((await here.state()).drafts).toHaveLength(1);
});

test('a paused move goes on as soon as the service allows it', async () => {
  service.draftSettings.migrationPaused = true;
  const here = startComputer({ drafts: [testDraft('one')] });
  // The pause is a wish of the service, so a draft that waits for its end is shown without an
  // error.
  expect((await here.state()).error).toBeUndefined();
  expect((await here.profile.load()).drafts).toHaveLength(1);
  service.draftSettings.migrationPaused = false;
  // Moves the date far enough for the list to be asked for again, which tells that the pause is
  // over.
  later(16_000);
  await afterMoves(here);
  expect((await here.profile.load()).drafts).toEqual([]);
});

test('a pause that begins while drafts move is no failure of theirs', async () => {
  const here = startComputer({ drafts: [testDraft('one'), testDraft('two')] });
  // Of the two drafts, one fails and the other meets the pause. The pause decides what is shown,
  // so the earlier failure is not reported.
  service.next('PUT /v1/shared-drafts/{id}', refused(500));
  service.next('PUT /v1/shared-drafts/{id}', refused(503, { error: 'draft_migration_paused' }));
  expect((await afterMoves(here)).error).toBeUndefined();
});

test('a draft that arrives on the service in the moment of a sign-out stays here', async () => {
  const here = startComputer({ drafts: [testDraft('one')] });
  const signedOut = Promise.withResolvers<void>();
  service.next('PUT /v1/shared-drafts/{id}', async (answer) => {
    const signOut = async (profile: ProfileDocument) => {
      await setTimeout(50);
      profile.sync = {};
    };
    // Resolving with the promise of the change makes signedOut wait until the profile is written.
    // The play itself does not wait, so the answer arrives while the sign-out is still under way.
    signedOut.resolve(here.profile.mutate(signOut));
    return answer();
  });
  await here.state();
  await signedOut.promise;
  // Leaves real time for work that comes after the answer. If it removed the local draft now, the
  // signed-out person would have no version left.
  await setTimeout(50);
  expect((await here.profile.load()).drafts).toMatchObject([{ id: 'one' }]);
});

test('what was begun stays among the drafts when the user signs out, with its files, and meets its original again', async () => {
  const [writer, computer] = [startComputer(), startComputer()];
  const attachmentIds = [await writer.pickFile('Смета')];
  await writer.saveDraft({ ...letter, attachmentIds, mailSignature: signature, shared: true });
  await computer.state();
  // Kept to sign the same person in again further down.
  const { sync = {} } = await computer.profile.load();
  const signOut = () =>
    computer.profile.mutate((profile) => {
      profile.sync = {};
    });
  // The sign-out is handed over as a function, so that keepLetters can bring the letters here
  // before the access to the service ends.
  await computer.keepLetters({}, signOut);
  expect(await shown(computer)).toMatchObject([{ accountId: 'anna', text: 'Тайна' }]);
  // This computer had not picked the file itself; its content has to be fetched from the service
  // before the sign-out.
  expect([...computer.files.values()].map(String)).toEqual(['Смета']);

  await computer.profile.mutate((profile) => {
    profile.sync = sync;
  });
  await vi.waitFor(async () => {
    later(31_000);
    await computer.state();
    expect((await computer.profile.load()).drafts).toEqual([]);
  });
  // Still revision 1 and one letter: the unchanged local copy is matched with its original instead
  // of being saved or added once more.
  expect(await shown(computer)).toMatchObject([{ text: 'Тайна', shared: true, revision: 1 }]);
});

test('a letter that leaves from another mailbox is taken away from the service first, or its user is asked', async () => {
  const [here, other] = [startComputer(), startComputer()];
  here.sendMessageHere.mockResolvedValue({ accepted: [], rejected: [] });
  // The same two computers go through all three cases, so each round has to end without drafts, or
  // the next one would count them.
  for (const there of ['is silent', 'has sent it', 'has it']) {
    here.line.later = 'fine';
    const { id } = await here.saveDraft({ ...letter, shared: true, revision: 0 });
    await here.state();
    here.line.later = 'unreached';
    const edit = { ...letter, text: there, accountId: 'own', attachmentIds: [] };
    // The sender changes offline to a mailbox of this computer. The old version is still on the
    // service, where another device could send it.
    await here.saveDraft({ ...edit, id, shared: true, revision: 1 });
    if (there !== 'is silent') here.line.later = 'fine';
    if (there === 'has sent it') await other.sendMessage({ ...letter, draftId: id, revision: 1 });
    const sending = here.sendMessage({ ...edit, draftId: id });
    // Where the copy can't be taken away, or has left already, the first try is refused. The
    // user's consent, isRepeated, then lets the letter go.
    if (there !== 'has it') {
      await expect(sending).rejects.toMatchObject({ code: 'mail_delivery_unconfirmed' });
      await here.sendMessage({ ...edit, draftId: id, isRepeated: true });
    } else await sending;
    here.line.later = 'fine';
    // What is left of the copy must disappear from both computers once the service can be reached.
    await vi.waitFor(async () => {
      later(31_000);
      expect(await shown(here)).toEqual([]);
      expect(await shown(other)).toEqual([]);
    });
  }
  const names = here.sendMessageHere.mock.calls.map(([message]) => [message.text, message.onceAs]);
  expect(names.map(([text]) => text)).toEqual(['is silent', 'has sent it', 'has it']);
  // One call for each letter, so the refused tries did not reach the mail server, and each has a
  // name of its own in onceAs.
  expect(new Set(names.map(([, name]) => name)).size).toBe(3);
});

test.each([
  { letter: 'begun', status: undefined },
  { letter: 'scheduled', status: 'attention' },
])(
  'a letter that was $letter in a mailbox that another computer disconnects stays on both',
  async ({ status }) => {
    const [here, other] = [startComputer(), startComputer()];
    const attachmentIds = [await here.pickFile('смета')];
    const { id } = await here.saveDraft({ ...letter, shared: true, revision: 0, attachmentIds });
    const sendAt = new Date(Date.now() + HOUR).toISOString();
    if (status) await here.scheduleDraft({ id, sendAt, revision: 1 });
    await here.state();
    await other.state();
    const [connection] = mailConnections(service.user(EMAIL)).values();
    const connectionIds = [connection?.id ?? ''];
    // Returns the change itself, for keepLetters to run when the letters are stored.
    const disconnect = (computer: Computer) => () =>
      computer.profile.mutate(({ accounts: [account] }) => {
        if (account?.cloudConnection) account.cloudConnection.status = 'disconnected';
      });
    // The computer that disconnects the mailbox keeps its letters first. The other one follows
    // further down with isEndedThere, as for a connection that has already ended.
    await other.keepLetters({ connectionIds }, disconnect(other));
    // Without an answer of the service nobody knows what the letters are like now.
    here.line.later = 'unreached';
    const early = here.keepLetters({ connectionIds, isEndedThere: true }, disconnect(here));
    await expect(early).rejects.toThrow();
    here.line.later = 'fine';
    // The refused call has changed nothing that stands in the way, so the same one succeeds with
    // the network back.
    await here.keepLetters({ connectionIds, isEndedThere: true }, disconnect(here));

    // Lets the time of the schedule pass on the service too. If the job had survived the
    // disconnection, the letter would leave now.
    service.advance(2 * HOUR);
    await service.sendDueDrafts(service.user(EMAIL));
    later(2 * HOUR);
    for (const computer of [here, other]) {
      expect(await shown(computer)).toMatchObject([{ id, text: 'Тайна', attachments: [{}] }]);
      expect([...computer.files.values()].map(String)).toEqual(['смета']);
      const schedule = await computer.listScheduledMail();
      // Looks at local rows alone. The letter that was scheduled asks for attention on both
      // computers, and the one merely begun has no row.
      expect(schedule.flatMap((row) => (row.shared ? [] : row.status))).toEqual(status ? [status] : []);
    }
    expect(service.sentMail).toEqual([]);
  },
);

test('a letter that belongs to the service is not sent past it after a start without a list of drafts', async () => {
  const before = startComputer();
  const { id } = await before.saveDraft({ ...letter, shared: true, revision: 0 });
  await before.state();
  before.line.later = 'unreached';
  const edit = { ...letter, id, text: 'В поезде', attachmentIds: [] };
  await before.saveDraft({ ...edit, shared: true, revision: 1 });
  // The new program knows from the profile that the draft has a version on the service, but it has
  // no list yet.
  const here = startComputer(structuredClone(await before.profile.load()));
  here.line.later = 'failing';
  // A third computer sends the version on the service, which the program under test can't know.
  await startComputer().sendMessage({ ...letter, draftId: id, revision: 1 });
  // It has to refuse as long as the service fails; sending through its own mail server would let
  // the letter leave twice.
  await expect(here.sendMessage({ ...edit, draftId: id })).rejects.toThrow();
  expect(here.sendMessageHere).not.toHaveBeenCalled();
});
