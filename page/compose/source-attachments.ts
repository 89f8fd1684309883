import type { FormattedMessage } from '../../shared/mail/document.ts';
import type { AttachmentInfo } from '../../shared/mail/message.ts';
import { createStore } from '../kit/state/store.ts';
import { messageRef } from '../model/message-keys.ts';
import { fitsLetter } from './attachment-limits.ts';
import type { ComposeDraftState } from './compose-draft.ts';
import type { ComposeSession } from './compose-session.ts';

export type SourceAttachments = ReturnType<typeof createSourceAttachments>;

/** The attachments of a forwarded letter: those that the user ticked and those that the draft has taken over. */
export function createSourceAttachments(message: FormattedMessage, session: ComposeSession) {
  const fitting = attachmentsThatFit(message.attachments);
  const { get, set, subscribe } = createStore({
    chosen: fitting,
    /** Maps an attachment's index to the id of its copy in the draft. */
    taken: new Map<number, string>() as ReadonlyMap<number, string>,
  });

  const forward = () => {
    const { chosen } = get();
    return chosen.size > 0 ? { source: messageRef(message), indices: [...chosen] } : undefined;
  };

  return {
    get,
    subscribe,
    forward,
    hasChoice: () => get().chosen.size > 0,
    /** Returns whether the user has ticked or unticked any. */
    isChanged: () => get().chosen !== fitting,
    clear: () => set({ chosen: new Set() }),
    toggle: (index: number) => set({ chosen: get().chosen.symmetricDifference(new Set([index])) }),

    /** Returns the attachments that the draft doesn't have. One removed from the draft is offered again. */
    offered(draft: ComposeDraftState): AttachmentInfo[] {
      const present = new Set(draft.attachments.map(({ id }) => id));
      return message.attachments.filter(({ index }) => !present.has(get().taken.get(index) ?? ''));
    },

    /** Saves the draft together with the ticked files; does nothing if none are ticked. */
    async attach(): Promise<ComposeDraftState | undefined> {
      const choice = forward();
      if (!choice) return undefined;
      // Fetching the files may take minutes, so the text is saved first.
      await session.save();
      const before = session.get().draft.attachments.length;
      const saved = await session.save({ forward: choice });
      const added = saved.attachments.slice(before).map(({ id }) => id);
      const taken = new Map(get().taken);
      for (const [position, index] of choice.indices.entries()) taken.set(index, added[position] ?? '');
      set({ chosen: new Set(), taken });
      return saved;
    },
  };
}

/** Returns the indices of the attachments that one letter can take. */
function attachmentsThatFit(attachments: readonly AttachmentInfo[]): ReadonlySet<number> {
  const fitting: AttachmentInfo[] = [];
  for (const attachment of attachments) if (fitsLetter([...fitting, attachment])) fitting.push(attachment);
  return new Set(fitting.map(({ index }) => index));
}
