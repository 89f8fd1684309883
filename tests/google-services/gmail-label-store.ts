/*
 * Keeps the labels of one mailbox in a map by id, which starts with the system labels. Adding and
 * renaming first check that the name is free, and renaming and removing first check that the label
 * is the person's own. A failed check throws a `GoogleRefusal` before anything has changed.
 */
import { GoogleRefusal } from './refusals.ts';

export type GmailLabel = { id: string; name: string; type: 'system' | 'user' };

const GIVEN_BY_HAND =
  'INBOX SPAM TRASH UNREAD STARRED IMPORTANT CATEGORY_PERSONAL CATEGORY_SOCIAL CATEGORY_PROMOTIONS CATEGORY_UPDATES CATEGORY_FORUMS'.split(
    ' ',
  );
const SYSTEM = [...GIVEN_BY_HAND, 'SENT', 'DRAFT', 'CHAT'];

/**
 * An id that is not a system label counts as given by hand, whether or not such a label exists.
 */
export const isGivenByHand = (id: string) => !SYSTEM.includes(id) || GIVEN_BY_HAND.includes(id);

/** The labels of a mailbox. They nest only by "/" in their names. */
export function createLabels() {
  const labels = new Map<string, GmailLabel>(SYSTEM.map((id) => [id, { id, name: id, type: 'system' }]));
  // Never decreases, so the id of a removed label is not given out again.
  let count = 0;

  // Case is ignored: "inbox" is refused with 400 as a system name, and "work" with 409 if "Work"
  // exists. `ownId` lets a label change only the case of its own name.
  function requireFreeName(name: string, ownId?: string) {
    const wanted = name.toLowerCase();
    if (wanted.trim() === '') throw new GoogleRefusal(400, 'invalidArgument', 'Invalid label name');
    const taken = [...labels.values()].find((label) => label.name.toLowerCase() === wanted);
    if (taken?.type === 'system') throw new GoogleRefusal(400, 'invalidArgument', 'Invalid label name');
    if (taken && taken.id !== ownId) {
      throw new GoogleRefusal(409, 'aborted', 'Label name exists or conflicts');
    }
  }
  function requireOwn(id: string): GmailLabel {
    // `store` is declared further down, which works because this runs only after `createLabels`
    // has returned.
    const label = store.find(id);
    if (label.type === 'system') throw new GoogleRefusal(400, 'invalidArgument', 'Invalid system label');
    return label;
  }

  const store = {
    all: () => [...labels.values()],
    find(id: string): GmailLabel {
      const label = labels.get(id);
      if (!label) throw new GoogleRefusal(404, 'notFound', 'Requested entity was not found.');
      return label;
    },
    /** Throws like a change that names an unknown label. */
    require(id: string) {
      if (!labels.has(id)) throw new GoogleRefusal(400, 'invalidArgument', `Invalid label: ${id}`);
    },
    add(name: string): GmailLabel {
      requireFreeName(name);
      count += 1;
      const label: GmailLabel = { id: `Label_${count}`, name, type: 'user' };
      labels.set(label.id, label);
      return label;
    },
    /** Labels below it keep their names. */
    rename(id: string, name: string): GmailLabel {
      const label = requireOwn(id);
      requireFreeName(name, id);
      // Changes the stored object itself, so anyone still holding this label sees the new name.
      label.name = name;
      return label;
    },
    /** Only removes the label itself; `deleteLabel` of the mailbox also removes it from the letters. */
    remove(id: string) {
      requireOwn(id);
      labels.delete(id);
    },
  };
  return store;
}
