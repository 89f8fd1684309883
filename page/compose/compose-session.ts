import type { PublicMailAccount } from '../../shared/accounts/account.ts';
import type { DesktopBridge } from '../../shared/bridge/desktop-bridge.ts';
import type { PublicDraft } from '../../shared/compose/draft.ts';
import type { MessageRef } from '../../shared/mail/message.ts';
import { errorMessage } from '../kit/process/error-message.ts';
import { createStore } from '../kit/state/store.ts';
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
  /** The letter as last saved, or as the composer opened it. */
  baseline: ComposeDraftState;
  isSaved: boolean;
  /** True if the draft is shared by all devices. Undefined until a new draft is first saved. */
  shared: boolean | undefined;
  revision: number;
  /** True if the draft is still only on this computer and will be moved to the service by itself. */
  isOnItsWay: boolean;
  /** The id of the unconfirmed sending, which is passed along when the draft is deleted. */
  sendOperationId: string | undefined;
  /** Locks the composer while it is set. */
  sharedState: ComposeSharedState | undefined;
  running: ComposeActionName | undefined;
  isAutosaving: boolean;
  error: string;
};

type ComposeClock = {
  now(): number;
  /** Runs a function later; returns a function that cancels it. */
  after(delay: number, run: () => void): () => void;
};

type Dependencies = ComposeClock & {
  bridge: () => Pick<DesktopBridge, 'saveDraft' | 'getSharedDraft'>;
  /** Returns whether the account's drafts are shared by all devices. */
  sharesDrafts: (accountId: string) => boolean;
  /** Returns whether this computer is signed in to the service that keeps shared drafts. */
  isSignedIn: () => boolean;
};

type SaveOptions = {
  /** Saves even without changes. */
  forced?: boolean;
  /** The attachments of a forwarded letter that the draft takes over. */
  forward?: { source: MessageRef; indices: number[] } | undefined;
};

const AUTOSAVE_DELAY_MS = 650;
/** Typing without a pause is also saved, so that a crash loses only a second of it. */
const AUTOSAVE_LATEST_MS = 900;

/** A letter while it is being written: its text, the saved state, and the single action that may run. */
export class ComposeSession {
  /** The draft's id. It changes when the draft moves to the service or is saved as a separate letter. */
  id: string;
  readonly #deps: Dependencies;
  readonly #store;
  #lastSave: Promise<unknown> = Promise.resolve();
  #cancelAutosave = () => {};
  #firstUnsavedEdit: number | undefined;
  #lastEdit = 0;
  /** The reason why the letter was not sent. */
  #sendFailure = '';
  /** The error that was shown before the last edit. */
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
      sendOperationId: continued?.sendOperationId,
      sharedState: continued && sharedDraftStatus(continued),
      running: undefined,
      isAutosaving: false,
      error: '',
    });
  }

  get = () => this.#store.get();
  subscribe = (listener: () => void) => this.#store.subscribe(listener);

  /** Returns whether the draft is shared by all devices, as far as known. While signed out, drafts are local. */
  isShared(): boolean {
    const { shared, draft } = this.get();
    return this.#deps.isSignedIn() && (shared ?? this.#deps.sharesDrafts(draft.accountId));
  }

  /** Returns the revision of the shared draft shown here, even if the user has signed out since. */
  seen(): { revision?: number } {
    const { shared, revision } = this.get();
    return shared || this.isShared() ? { revision } : {};
  }

  /** Returns whether the service, not this computer, will send the letter if it is scheduled. */
  isScheduledThere(account: PublicMailAccount | undefined): boolean {
    return this.isShared() || (this.get().isOnItsWay && account?.sharedScheduling === true);
  }

  /** Changes the draft. Every edit makes a new record; setting equal values is no edit. */
  edit(change: Partial<ComposeDraftState>): void {
    const { draft } = this.get();
    const fields = Object.keys(change) as (keyof ComposeDraftState)[];
    if (fields.every((field) => draft[field] === change[field])) return;
    this.#lastEdit = this.#deps.now();
    this.#firstUnsavedEdit ??= this.#lastEdit;
    this.#earlierFailure = this.get().error;
    this.#set({ draft: { ...draft, ...change } });
  }

  /** Adds values that the program fills in. A letter without edits by the user stays one. */
  complete(change: Partial<ComposeDraftState>): void {
    const { draft, baseline } = this.get();
    const completed = { ...draft, ...change };
    this.#set({ draft: completed, ...(draft === baseline && { baseline: completed }) });
  }

  /** Replaces the composer's content by the saved draft. */
  replace(draft: ComposeDraftState, stored: PublicDraft): void {
    const { sharedState } = this.get();
    this.id = stored.id;
    this.#set({
      draft,
      baseline: draft,
      isSaved: true,
      // The draft may have moved to the service while it was open here.
      shared: stored.shared === true,
      revision: stored.revision ?? 0,
      isOnItsWay: stored.isOnItsWay === true,
      sendOperationId: stored.sendOperationId,
      // Doubt about the delivery lasts until the draft is deleted.
      sharedState:
        sharedDraftStatus(stored) ?? (sharedState === 'deliveryUnknown' ? 'deliveryUnknown' : undefined),
    });
  }

  /**
   * Loads a newer version that another device has saved since the drafts were listed, and returns whether there was
   * one. If the user has typed already, the conflict is handled at the next save.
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

  showError(error: string): void {
    this.#set({ error });
  }

  /** Runs one action at a time; others requested meanwhile are ignored. */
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

  /** Saves after all earlier saves and returns the saved letter. */
  save(options: SaveOptions = {}): Promise<ComposeDraftState> {
    const saving = this.settled().then(() => this.#write(options));
    this.#lastSave = saving;
    return saving;
  }

  /** Resolves when the last save has ended, even if it failed. */
  async settled(): Promise<void> {
    await this.#lastSave.catch(() => {});
  }

  /** Returns whether the user has written anything, now or earlier. */
  isTouched(): boolean {
    const { isSaved, draft, baseline } = this.get();
    return isSaved || draft !== baseline;
  }

  isWorthSaving(): boolean {
    const { isSaved, draft } = this.get();
    return isSaved || draftHasContent(draft);
  }

  /** Returns whether the window must stay open for now, and starts the save that it waits for. */
  holdsWindow(): boolean {
    const { running, isAutosaving, sharedState } = this.get();
    if (running) return true;
    if (!this.#isUnsaved()) return false;
    if (!isAutosaving && !sharedState) void this.#autosave();
    return true;
  }

  /** Ends saving, because the letter was sent, deleted or given up. */
  finish(): void {
    this.#isFinished = true;
    this.#cancelAutosave();
  }

  /** Called when the composer disappears. Saves remaining text and returns whether the letter was still open. */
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
      // A successful save clears an error from before the edit, except the reason why the letter was not sent.
      const { draft: current, error } = this.get();
      const isSettled = error === this.#earlierFailure && error !== this.#sendFailure;
      if (current === draft && isSettled) this.showError('');
    } catch (failure) {
      if (this.get().draft === draft && !this.get().sharedState) {
        this.#earlierFailure = `Не удалось сохранить черновик. ${errorMessage(failure)}`;
        this.showError(this.#earlierFailure);
      }
    }
    // A later save is another automatic one, which clears the flag itself, or belongs to the running action.
    if (this.#lastSave === saving || this.get().running) this.#set({ isAutosaving: false });
  }

  async #typingPause(): Promise<void> {
    const { now, after } = this.#deps;
    const left = this.#lastEdit + AUTOSAVE_DELAY_MS - now();
    if (left <= 0) return;
    await new Promise<void>((resolve) => after(left, resolve));
    await this.#typingPause();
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
      .catch(async (failure: unknown) => {
        const locked = sharedDraftErrorStatus(failure);
        // The lock would swallow the end of a word that is being typed.
        if (locked && !this.get().running) await this.#typingPause();
        this.#set({ sharedState: locked });
        throw failure;
      });
    this.id = answer.id;
    const saved = forward ? { ...draft, attachments: answer.attachments } : draft;
    const { draft: current } = this.get();
    this.#set({
      baseline: saved,
      isSaved: true,
      shared: answer.shared === true,
      revision: answer.revision ?? 0,
      isOnItsWay: answer.isOnItsWay === true,
      ...(forward && { draft: current === draft ? saved : { ...current, attachments: saved.attachments } }),
    });
    return saved;
  }
}
