type IsWanted = (mailbox: string | undefined) => boolean;

/**
 * The share that some mailboxes have in a setting. The document that the browser shares knows only the mailboxes that are
 * connected for all devices: what a setting holds for the others travels in the server copy.
 */
export type Part<Value> = {
  of(value: Value, isWanted: IsWanted): Value;
  /** The value with another share for them. `isLocal` groups are known to no other device any more. */
  into(value: Value, part: Value, isWanted: IsWanted, isLocal?: (groupId: string) => boolean): Value;
  /** What of a share is theirs alone. The rest only comes along for a computer that lacks it. */
  proper?(part: Value): object;
};

export function partOfList<Entry>(mailboxOf: (entry: Entry) => string | undefined): Part<Entry[]> {
  return {
    of: (list, isWanted) => list.filter((entry) => isWanted(mailboxOf(entry))),
    into: (list, part, isWanted) => [...list.filter((entry) => !isWanted(mailboxOf(entry))), ...part],
  };
}

export function partOfRecord<Entry>(): Part<Record<string, Entry>> {
  const pick = (record: Record<string, Entry>, isPicked: IsWanted) =>
    Object.fromEntries(Object.entries(record).filter(([mailbox]) => isPicked(mailbox)));
  return {
    of: pick,
    into: (record, part, isWanted) => ({ ...pick(record, (mailbox) => !isWanted(mailbox)), ...part }),
  };
}
