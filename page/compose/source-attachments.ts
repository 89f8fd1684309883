import type { FormattedMessage } from '../../shared/mail/document.ts';
import type { AttachmentInfo } from '../../shared/mail/message.ts';
import { createStore } from '../kit/state/store.ts';
import { messageRef } from '../model/message-keys.ts';
import { fitsLetter, letterIsFull } from './attachment-limits.ts';
import type { ComposeDraftState } from './compose-draft.ts';
import type { ComposeSession } from './compose-session.ts';

export type SourceAttachments = ReturnType<typeof createSourceAttachments>;

/** The attachments of a forwarded letter: those that are ticked, at first all, and those that the draft has taken over. */
export function createSourceAttachments(message: FormattedMessage, session: ComposeSession) {
  const all: ReadonlySet<number> = new Set(message.attachments.map(({ index }) => index));
  const { get, set, subscribe } = createStore({
    chosen: all,
    /** Maps an attachment's index to the id of its copy in the draft. */
    taken: new Map<number, string>() as ReadonlyMap<number, string>,
  });

  let attaching: Promise<ComposeDraftState | undefined> | undefined;

  async function attachChosen(): Promise<ComposeDraftState | undefined> {
    const { chosen } = get();
    if (chosen.size === 0) return undefined;
    // The text is saved first: the files may be too many, and fetching them may take minutes.
    await session.save();
    const { attachments } = session.get().draft;
    const added = message.attachments.filter(({ index }) => chosen.has(index));
    if (!fitsLetter([...attachments, ...added])) throw letterIsFull();
    const indices = [...chosen];
    const saved = await session.save({ forward: { source: messageRef(message), indices } });
    const copies = saved.attachments.slice(attachments.length);
    const taken = new Map(get().taken);
    for (const [position, index] of indices.entries()) taken.set(index, copies[position]?.id ?? '');
    set({ chosen: new Set(), taken });
    return saved;
  }

  return {
    get,
    subscribe,
    hasChoice: () => get().chosen.size > 0,
    /** Returns whether the user has ticked or unticked any. */
    isChanged: () => get().chosen !== all,
    clear: () => set({ chosen: new Set() }),
    toggle: (index: number) => set({ chosen: get().chosen.symmetricDifference(new Set([index])) }),

    /** Returns the attachments that the draft doesn't have. One removed from the draft is offered again. */
    offered(draft: ComposeDraftState): AttachmentInfo[] {
      const present = new Set(draft.attachments.map(({ id }) => id));
      return message.attachments.filter(({ index }) => !present.has(get().taken.get(index) ?? ''));
    },

    /**
     * Saves the draft together with the ticked files; does nothing if none are ticked. If the composer is closed from outside
     * while an action attaches them, both wait for the same.
     */
    attach(): Promise<ComposeDraftState | undefined> {
      attaching ??= attachChosen().finally(() => {
        attaching = undefined;
      });
      return attaching;
    },
  };
}
