import type { PublicMailAccount } from '../../shared/accounts/account.ts';
import type { DesktopBridge } from '../../shared/bridge/desktop-bridge.ts';
import type { Departure, PublicDraft } from '../../shared/compose/draft.ts';
import type { MessageRef } from '../../shared/mail/message.ts';
import { errorMessage } from '../kit/error-message.ts';
import { createStore } from '../kit/store.ts';
import {
  type ComposeDraftState,
  type ComposeSharedState,
  composeDraftPayload,
  createComposeDraft,
  draftHasContent,
  sharedDraftErrorStatus,
  sharedDraftStatus,
} from './compose-draft.ts';

type ComposeActionName = 'save' | 'send' | 'schedule' | 'attach' | 'delete' | 'reload' | 'copy';

export type ComposeSessionState = {
  draft: ComposeDraftState;
  /** The letter as it was saved last; at first as the composer opened with it. */
  baseline: ComposeDraftState;
  isSaved: boolean;
  /** Whether the draft is kept for all devices. Undecided until the first save of a new one. */
  shared: boolean | undefined;
  revision: number;
  /** It is still on this computer, and moves to the other devices by itself. */
  isOnItsWay: boolean;
  /** The letter that this text was written on has left without it, or is about to. */
  departed: Departure | undefined;
  /** The unconfirmed send that a deleted draft is settled with. */
  sendOperationId: string | undefined;
  /** Locks the composer while it is set. */
  sharedState: ComposeSharedState | undefined;
  running: ComposeActionName | undefined;
  isAutosaving: boolean;
  error: string;
};

type ComposeClock = {
  now(): number;
  /** Runs something later; answers a function that prevents it. */
  after(delay: number, run: () => void): () => void;
};

type Dependencies = ComposeClock & {
  bridge: () => Pick<DesktopBridge, 'saveDraft' | 'getSharedDraft'>;
  /** Whether the drafts of an account are kept for all devices. */
  sharesDrafts: (accountId: string) => boolean;
  /** Whether the service that keeps those drafts can be asked at all. */
  isSignedIn: () => boolean;
};

type SaveOptions = {
  /** Saves also what has not changed. */
  forced?: boolean;
  /** Attachments of a forwarded letter that the draft takes over. */
  forward?: { source: MessageRef; indices: number[] } | undefined;
};

/** What has become of the letter on which this text was written. */
export const DEPARTURES: Record<Departure, string> = {
  scheduled: 'Отправка письма уже запланирована.',
  sending: 'Письмо уже отправляется.',
  sent: 'Письмо уже отправлено.',
};

const AUTOSAVE_DELAY_MS = 650;
/** Typing without a pause is saved as well: a crash costs a second of it, not all. */
const AUTOSAVE_LATEST_MS = 900;

/** One letter while it is being written: its text, what is saved of it, and the one action that may run. */
export class ComposeSession {
  /** Of the draft. It gets another one when it becomes a draft of all devices, or a letter of its own beside one. */
  id: string;
  readonly #deps: Dependencies;
  readonly #store;
  #lastSave: Promise<unknown> = Promise.resolve();
  #cancelAutosave = () => {};
  #firstUnsavedEdit: number | undefined;
  /** Why the letter has not left. */
  #sendFailure = '';
  /** What went wrong before the last edit. */
  #earlierFailure = '';
  #isFinished = false;

  constructor(draft: ComposeDraftState, continued: PublicDraft | undefined, dependencies: Dependencies) {
    this.#deps = dependencies;
    this.id = continued?.id ?? crypto.randomUUID();
    this.#store = createStore<ComposeSessionState>({
      draft,
      baseline: draft,
      isSaved: continued !== undefined,
      shared: continued && continued.shared === true,
      revision: continued?.revision ?? 0,
      isOnItsWay: continued?.isOnItsWay === true,
      departed: continued?.departed,
      sendOperationId: continued?.sendOperationId,
      sharedState: continued && sharedDraftStatus(continued),
      running: undefined,
      isAutosaving: false,
      error: '',
    });
  }

  get = () => this.#store.get();
  subscribe = (listener: () => void) => this.#store.subscribe(listener);

  /**
   * Whether the draft is kept for all devices, as far as that can be told now. Who is signed out while writing goes on
   * with a draft of this computer.
   */
  isShared(): boolean {
    const { shared, draft } = this.get();
    return this.#deps.isSignedIn() && (shared ?? this.#deps.sharesDrafts(draft.accountId));
  }

  /** The revision of a draft of all devices that is on show here, also to somebody who is signed out by now. */
  seen(): { revision?: number } {
    const { shared, revision } = this.get();
    return shared || this.isShared() ? { revision } : {};
  }

  /** Whether the service, and not this computer, will send the letter when it is scheduled. */
  isScheduledThere(account: PublicMailAccount | undefined): boolean {
    return this.isShared() || (this.get().isOnItsWay && account?.sharedScheduling === true);
  }

  /** Every edit makes a new record. Setting what is there already is no edit. */
  edit(change: Partial<ComposeDraftState>): void {
    const { draft } = this.get();
    const fields = Object.keys(change) as (keyof ComposeDraftState)[];
    if (fields.every((field) => draft[field] === change[field])) return;
    this.#firstUnsavedEdit ??= this.#deps.now();
    this.#earlierFailure = this.get().error;
    this.#set({ draft: { ...draft, ...change } });
  }

  /** Adds what the program fills in by itself. A letter that the user has not touched stays untouched. */
  complete(change: Partial<ComposeDraftState>): void {
    const { draft, baseline } = this.get();
    const completed = { ...draft, ...change };
    this.#set({ draft: completed, ...(draft === baseline && { baseline: completed }) });
  }

  /** Takes the saved draft in place of what is in the composer. */
  replace(draft: ComposeDraftState, stored: PublicDraft): void {
    const { sharedState } = this.get();
    this.id = stored.id;
    this.#set({
      draft,
      baseline: draft,
      isSaved: true,
      // A draft may have become one of all devices while it was open here.
      shared: stored.shared === true,
      revision: stored.revision ?? 0,
      isOnItsWay: stored.isOnItsWay === true,
      departed: stored.departed,
      sendOperationId: stored.sendOperationId,
      // Only deleting the draft ends the doubt about its delivery.
      sharedState:
        sharedDraftStatus(stored) ?? (sharedState === 'deliveryUnknown' ? 'deliveryUnknown' : undefined),
    });
  }

  /**
   * Takes what another device has saved since the drafts were listed, and answers whether there was something. Who has typed
   * already decides at the next save.
   */
  async catchUp(): Promise<boolean> {
    const { shared, revision } = this.get();
    if (!shared) return false;
    const stored = await this.#deps
      .bridge()
      .getSharedDraft(this.id)
      .catch(() => undefined);
    const { draft, baseline, running } = this.get();
    const isNewer = (stored?.revision ?? 0) > revision && this.get().revision === revision;
    if (!stored || !isNewer || draft !== baseline || running) return false;
    this.replace(createComposeDraft([], undefined, stored), stored);
    return true;
  }

  /**
   * Saves what was typed on a letter that can't be copied any more. If that has left, the text becomes a letter of its own;
   * otherwise the composer is locked as before.
   */
  async keepText(): Promise<void> {
    this.#set({ sharedState: undefined });
    await this.save({ forced: true });
  }

  showError(error: string): void {
    this.#set({ error });
  }

  /** Runs one action at a time; another one that is asked for meanwhile does nothing. */
  async run(name: ComposeActionName, action: () => Promise<void>): Promise<void> {
    if (this.get().running) return;
    this.#earlierFailure = '';
    this.#set({ running: name, error: '' });
    try {
      await action();
    } catch (failure) {
      const sharedState = sharedDraftErrorStatus(failure);
      if (name === 'send') this.#sendFailure = errorMessage(failure);
      this.#set(sharedState ? { sharedState } : { error: errorMessage(failure) });
    } finally {
      this.#set({ running: undefined });
    }
  }

  /** Saves after every save before it, and answers the letter as saved. */
  save(options: SaveOptions = {}): Promise<ComposeDraftState> {
    const saving = this.settled().then(() => this.#write(options));
    this.#lastSave = saving;
    return saving;
  }

  /** Settles with the last save, however it ended. */
  async settled(): Promise<void> {
    await this.#lastSave.catch(() => {});
  }

  isWorthSaving(): boolean {
    const { isSaved, draft } = this.get();
    return isSaved || draftHasContent(draft);
  }

  /** Whether the window must stay open for now. Begins the save that it waits for. */
  holdsWindow(): boolean {
    const { running, isAutosaving, sharedState } = this.get();
    if (running) return true;
    if (!this.#isUnsaved()) return false;
    if (!isAutosaving && !sharedState) void this.#autosave();
    return true;
  }

  /** The letter is sent, deleted or given up: nothing of it is saved any more. */
  finish(): void {
    this.#isFinished = true;
    this.#cancelAutosave();
  }

  /** The composer is gone from the screen. Text that nobody decided about is kept. Answers whether anything was left. */
  leave(): boolean {
    this.#cancelAutosave();
    const isLeft = !this.#isFinished;
    if (this.#isUnsaved() && !this.get().running) void this.#autosave();
    this.finish();
    return isLeft;
  }

  #set(change: Partial<ComposeSessionState>): void {
    const before = this.get();
    this.#store.set(change);
    const { draft, running, sharedState } = this.get();
    if (draft !== before.draft || running !== before.running || sharedState !== before.sharedState) {
      this.#planAutosave();
    }
  }

  #isUnsaved(): boolean {
    const { draft, baseline } = this.get();
    return !this.#isFinished && draft !== baseline && this.isWorthSaving();
  }

  #planAutosave(): void {
    this.#cancelAutosave();
    const { running, sharedState, draft } = this.get();
    if (running || sharedState || draft.accountId === '' || !this.#isUnsaved()) return;
    const { now, after } = this.#deps;
    const latest = (this.#firstUnsavedEdit ?? now()) + AUTOSAVE_LATEST_MS - now();
    this.#cancelAutosave = after(Math.max(0, Math.min(AUTOSAVE_DELAY_MS, latest)), () => {
      if (!this.get().running) void this.#autosave();
    });
  }

  async #autosave(): Promise<void> {
    const { draft } = this.get();
    const saving = this.save();
    this.#set({ isAutosaving: true });
    try {
      await saving;
      // What went wrong before the edit is settled, but why the letter was not sent stays on show.
      const { draft: current, error } = this.get();
      const isSettled = error === this.#earlierFailure && error !== this.#sendFailure;
      if (current === draft && isSettled) this.showError('');
    } catch (failure) {
      if (this.get().draft === draft && !this.get().sharedState) {
        this.#earlierFailure = `Не удалось сохранить черновик. ${errorMessage(failure)}`;
        this.showError(this.#earlierFailure);
      }
    }
    // The save after it is another automatic one, or belongs to the action that runs.
    if (this.#lastSave === saving || this.get().running) this.#set({ isAutosaving: false });
  }

  async #write({ forced = false, forward }: SaveOptions): Promise<ComposeDraftState> {
    const { draft, baseline, sharedState } = this.get();
    if (sharedState) throw new Error('Проверьте состояние общего черновика перед сохранением.');
    if (!forced && !forward && draft === baseline) return draft;
    this.#firstUnsavedEdit = undefined;
    const answer = await this.#deps
      .bridge()
      .saveDraft({
        ...composeDraftPayload(draft),
        id: this.id,
        ...(forward && { forward }),
        ...(this.isShared() && { shared: true }),
        ...this.seen(),
      })
      .catch((failure: unknown) => {
        this.#set({ sharedState: sharedDraftErrorStatus(failure) });
        throw failure;
      });
    this.id = answer.id;
    const saved = forward ? { ...draft, attachments: answer.attachments } : draft;
    const { draft: current, departed } = this.get();
    if (answer.departed && !departed) {
      this.#sendFailure = `${DEPARTURES[answer.departed]} Ваши изменения сохранены отдельным черновиком.`;
      this.showError(this.#sendFailure);
    }
    this.#set({
      baseline: saved,
      isSaved: true,
      shared: answer.shared === true,
      revision: answer.revision ?? 0,
      isOnItsWay: answer.isOnItsWay === true,
      departed: answer.departed,
      ...(forward && { draft: current === draft ? saved : { ...current, attachments: saved.attachments } }),
    });
    return saved;
  }
}
