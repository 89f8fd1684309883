import type { PublicMailAccount } from '../../shared/accounts/account.ts';
import type { DesktopBridge } from '../../shared/bridge/desktop-bridge.ts';
import type { DeliveryResult, PublicDraft } from '../../shared/compose/draft.ts';
import { errorCode } from '../../shared/user-error.ts';
import type { confirmStep } from '../kit/overlays/confirm.tsx';
import { fitsLetter, letterIsFull } from './attachment-limits.ts';
import { type ComposeDraftState, composeDraftPayload, createComposeDraft } from './compose-draft.ts';
import type { ComposeSession } from './compose-session.ts';
import type { SourceAttachments } from './source-attachments.ts';

const RELEASED_PER_CALL = 20;

export type ComposeBridge = Pick<
  DesktopBridge,
  | 'saveDraft'
  | 'sendMessage'
  | 'scheduleDraft'
  | 'selectAttachments'
  | 'releaseAttachments'
  | 'deleteDraft'
  | 'getSharedDraft'
>;

type Dependencies = {
  bridge: () => ComposeBridge;
  accounts: () => readonly PublicMailAccount[];
  confirm: typeof confirmStep;
  now: () => number;
  /** The attachments of the forwarded letter and which of them are ticked; undefined for other letters. */
  sources: SourceAttachments | undefined;
  onClose: () => void;
  /** Called when the composer has finished; the text tells the user the result. */
  onSaved: (notice?: string) => void;
};

export type ComposeActions = ReturnType<typeof createComposeActions>;

/** The actions for the letter as a whole. Only one runs at a time, and the composer stays open if it fails. */
export function createComposeActions(session: ComposeSession, dependencies: Dependencies) {
  const { bridge, accounts, confirm, now, sources, onClose, onSaved } = dependencies;
  /** Picked files that the letter no longer needs. */
  let released: string[] = [];
  /** True if an earlier attempt may have delivered the letter. */
  let isDeliveryUnconfirmed = false;

  async function releaseFiles(): Promise<void> {
    const ids = released;
    released = [];
    for (let start = 0; start < ids.length; start += RELEASED_PER_CALL) {
      await bridge()
        .releaseAttachments(ids.slice(start, start + RELEASED_PER_CALL))
        .catch(() => {});
    }
  }

  const releaseAllFiles = () => {
    released.push(...session.get().draft.attachments.map(({ id }) => id));
  };

  async function finish(notice?: string): Promise<void> {
    session.finish();
    await releaseFiles();
    onSaved(notice);
  }

  /** Saves the letter, together with the ticked attachments of the forwarded one. */
  async function saveWhole({ forced = !session.get().isSaved } = {}): Promise<ComposeDraftState> {
    return (await sources?.attach()) ?? session.save({ forced });
  }

  /** Saves the shown text as a separate letter. A refused text is one already, and is continued. */
  function saveSeparately(): Promise<PublicDraft> {
    const { draft, revision } = session.get();
    return bridge().saveDraft({
      ...composeDraftPayload(draft),
      id: crypto.randomUUID(),
      shared: true,
      revision: 0,
      copyFrom: { id: session.id, revision },
    });
  }

  /** Returns the separate letter of a text that was refused because of another device. */
  async function refusedText(): Promise<PublicDraft | undefined> {
    const { sharedState, draft, baseline } = session.get();
    if (sharedState !== 'conflict' || draft === baseline) return undefined;
    return saveSeparately().catch(() => undefined);
  }

  /** Removes a refused text that the user has given up. If that fails, it stays among the drafts. */
  async function discard(refused: PublicDraft | undefined): Promise<void> {
    if (!refused) return;
    const { id, shared, revision } = refused;
    await bridge()
      .deleteDraft(shared && revision ? { id, revision } : id)
      .catch(() => {});
  }

  async function saveBeforeClosing(): Promise<boolean> {
    // The attachments of a forwarded letter are ticked from the beginning.
    if (!session.isTouched() && !sources?.isChanged()) return true;
    try {
      if (sources?.hasChoice() || session.isWorthSaving()) await saveWhole({ forced: false });
      return true;
    } catch (failure) {
      const question = 'Не удалось сохранить черновик. Закрыть без последних изменений?';
      if (await confirm(question, { confirm: 'Закрыть', destructive: true })) return false;
      throw failure;
    }
  }

  const close = () =>
    session.run('save', async () => {
      const { sharedState, draft, baseline } = session.get();
      if (sharedState) {
        const hasEdits = draft !== baseline || sources?.hasChoice();
        const question = 'Закрыть черновик без несохранённых изменений?';
        if (hasEdits && !(await confirm(question, { confirm: 'Закрыть', destructive: true }))) return;
        await discard(await refusedText());
        releaseAllFiles();
      } else if (!(await saveBeforeClosing())) releaseAllFiles();
      if (session.get().isSaved) return finish();
      session.finish();
      await releaseFiles();
      onClose();
    });

  const saveDraft = () =>
    session.run('save', async () => {
      await saveWhole();
      await finish('Черновик сохранён');
    });

  /** Asks the user before a letter that may have been delivered already is sent again. */
  async function mayLeave(): Promise<boolean> {
    const question = 'Письмо могло быть уже отправлено. Уточните у получателя. Отправить ещё раз?';
    return !isDeliveryUnconfirmed || (await confirm(question, { confirm: 'Отправить' }));
  }

  function noteDoubt(failure: unknown): never {
    isDeliveryUnconfirmed ||= errorCode(failure) === 'mail_delivery_unconfirmed';
    throw failure;
  }

  /** If another device has sent the letter, there is nothing left to do with it: close the composer. */
  const unlessSent = (action: () => Promise<void>) => () =>
    action().catch((failure: unknown) => {
      if (errorCode(failure) !== 'draft_sent') throw failure;
      return finish('Письмо отправлено');
    });

  const send = () =>
    session.run('send', async () => {
      if (session.get().sharedState) return;
      // Saving first keeps the letter as a draft if the program or the server fails.
      const letter = await saveWhole();
      if (!(await mayLeave())) return;
      const result = await bridge()
        .sendMessage({
          ...composeDraftPayload(letter),
          draftId: session.id,
          ...session.seen(),
          ...(isDeliveryUnconfirmed && { isRepeated: true }),
        })
        .catch(noteDoubt);
      await finish(deliveryNotice(result));
    });

  function requireConsent(hasConsent: boolean): void {
    const account = accounts().find(({ id }) => id === session.get().draft.accountId);
    if (session.isScheduledThere(account) && !hasConsent)
      throw new Error('Подтвердите отправку через Velmora Sync.');
  }

  /** `localTime` is the value of a date-and-time field. */
  const schedule = (localTime: string, hasConsent: boolean) =>
    session.run(
      'schedule',
      unlessSent(async () => {
        // A time in the hour that is skipped in spring becomes the time one hour later.
        const moment = new Date(localTime);
        if (!(moment.getTime() > now())) throw new Error('Выберите время отправки в будущем.');
        if (session.get().draft.to.trim() === '') throw new Error('Укажите получателя.');
        requireConsent(hasConsent);
        // A local draft may move to the service while it is open here. Saving tells whether it has.
        await saveWhole({ forced: !session.get().shared });
        requireConsent(hasConsent);
        if (!(await mayLeave())) return;
        await bridge()
          .scheduleDraft({
            id: session.id,
            sendAt: moment.toISOString(),
            ...session.seen(),
            ...(isDeliveryUnconfirmed && { isRepeated: true }),
          })
          .catch(noteDoubt);
        await finish(`Отправка запланирована на ${moment.toLocaleString('ru-RU')}`);
      }),
    );

  const attachFiles = () =>
    session.run('attach', async () => {
      const picked = await bridge().selectAttachments();
      if (picked.length === 0) return;
      const attachments = [...session.get().draft.attachments, ...picked];
      if (fitsLetter(attachments)) return session.edit({ attachments });
      released.push(...picked.map(({ id }) => id));
      await releaseFiles();
      throw letterIsFull();
    });

  const attachChosen = () =>
    session.run('attach', async () => {
      await sources?.attach();
    });

  function removeAttachment(id: string): void {
    released.push(id);
    session.edit({ attachments: session.get().draft.attachments.filter((file) => file.id !== id) });
  }

  const deleteDraft = () =>
    session.run(
      'delete',
      unlessSent(async () => {
        const { sharedState, sendOperationId } = session.get();
        const operationId = sharedState === 'deliveryUnknown' ? sendOperationId : undefined;
        const question = operationId
          ? 'Проверьте папку «Отправленные». Удалить черновик с неподтверждённой отправкой?'
          : 'Удалить этот черновик?';
        if (!(await confirm(question, { confirm: 'Удалить', destructive: true }))) return;
        await session.settled();
        const { id } = session;
        const { isSaved, shared, revision } = session.get();
        if (isSaved) {
          await bridge().deleteDraft(shared ? { id, revision, ...(operationId && { operationId }) } : id);
        }
        releaseAllFiles();
        await finish('Черновик удалён');
      }),
    );

  const reload = () =>
    session.run('reload', async () => {
      const { draft, baseline } = session.get();
      const question = 'Заменить несохранённые изменения сохранённой версией?';
      if (draft !== baseline && !(await confirm(question))) return;
      const refused = await refusedText();
      const stored = await bridge().getSharedDraft(session.id);
      // Usually it was sent, but another device may also have deleted it after the sending had failed.
      if (!stored && session.get().sharedState === 'sending') {
        return finish('Черновика больше нет. Проверьте папку «Отправленные».');
      }
      if (!stored) throw new Error('Черновик больше недоступен.');
      session.replace(createComposeDraft(accounts(), stored.accountId, stored), stored);
      sources?.clear();
      await discard(refused);
    });

  const saveCopy = () =>
    session.run('copy', async () => {
      const copy = await saveSeparately();
      // The composer continues the copy, in case the ticked files can't be attached to it.
      session.replace(createComposeDraft(accounts(), copy.accountId, copy), copy);
      await sources?.attach();
      await finish('Копия черновика сохранена');
    });

  return {
    close,
    saveDraft,
    send,
    schedule,
    attachFiles,
    attachChosen,
    removeAttachment,
    deleteDraft,
    reload,
    saveCopy,
  };
}

function deliveryNotice({ warning, rejected = [] }: DeliveryResult): string {
  const notice = warning || 'Письмо отправлено';
  if (rejected.length === 0) return notice;
  return `${notice}. Сервер отклонил получателей: ${rejected.join(', ')}. Остальным письмо уже отправлено.`;
}
