import type { Belonging } from './belongings.ts';

/** How many of a kind there may be, by section, and whether each mailbox may have as many. */
const LIMITS: Record<string, { max: number; isOfMailbox?: true }> = {
  'Загрузка внешних изображений': { max: 41, isOfMailbox: true },
  'Настройки редактора писем': { max: 20, isOfMailbox: true },
  'Сохранённые поиски': { max: 30 },
  'Почтовые правила': { max: 50 },
};

/** Somebody has set a thing, or taken it away, knowing all that it was set to `over` what was there. */
type Change = {
  by: string;
  value: string | undefined;
  over: ReadonlySet<Change>;
  /** Made before its computer had ever signed in: at the first meeting the others' counts. */
  isEarly: boolean;
  /** Whether it counts was left to chance or to an answer of the person. */
  isOpen: boolean;
};
type Thing = {
  section: string;
  mailbox: string | undefined;
  text: string;
  changes: Change[];
  /** Where the person was asked about it last. */
  answeredOn?: string | undefined;
};
type Screen = { mailboxes: readonly string[]; shown: readonly Belonging[] };

/**
 * Remembers who has set what, and who knew of it. What nobody has set anew since must be there in the end, on all computers;
 * what was replaced or deleted must not come back.
 */
export function createJudge() {
  const things = new Map<string, Thing>();
  /** By computer, what each thing there was last seen as. */
  const known = new Map<string, Map<string, Change>>();

  const faults: string[] = [];
  const mailboxesOf = new Map<string, readonly string[]>();

  const isReplaced = ({ changes }: Thing, change: Change) => changes.some(({ over }) => over.has(change));
  const newest = (thing: Thing) => thing.changes.filter((change) => !isReplaced(thing, change));
  const isDisputed = (thing: Thing) => new Set(newest(thing).map(({ value }) => value)).size > 1;

  /** Whether all computers together have more of a kind than one may have. */
  function isCrowded({ section, mailbox }: Thing): boolean {
    const { max, isOfMailbox } = LIMITS[section] ?? { max: Number.POSITIVE_INFINITY };
    const present = [...things.values()].filter(
      (thing) =>
        thing.section === section &&
        (!isOfMailbox || thing.mailbox === mailbox) &&
        [...known.values()].some((seen) => seen.get(thing.text)?.value !== undefined),
    );
    return present.length > max;
  }

  const isAsked = (thing: Thing) => isDisputed(thing) || isCrowded(thing);

  /** From now on either of what was set may count. */
  function settle({ changes }: Thing): void {
    for (const change of changes) change.isOpen = true;
  }

  function thingFor({ section, mailbox, name }: Belonging): Thing {
    const text = [section, mailbox, name].filter(Boolean).join(' · ');
    const thing = things.get(text) ?? { section, mailbox, text, changes: [] };
    things.set(text, thing);
    return thing;
  }

  return {
    /** Answers in words what is other than before. It is the person's own doing, or came from elsewhere. */
    look(computer: string, { mailboxes, shown }: Screen, doing?: { isEarly: boolean }): string[] {
      const values = new Map(shown.map((belonging) => [thingFor(belonging), belonging.value]));
      const before = known.get(computer) ?? new Map<string, Change>();
      known.set(computer, before);
      const had = mailboxesOf.get(computer) ?? [];
      mailboxesOf.set(computer, mailboxes);
      const news = [
        ...mailboxes.filter((mailbox) => !had.includes(mailbox)).map((mailbox) => `has ${mailbox}`),
        ...had.filter((mailbox) => !mailboxes.includes(mailbox)).map((mailbox) => `no longer has ${mailbox}`),
      ];
      for (const thing of things.values()) {
        const { text, mailbox, changes } = thing;
        if (mailbox && !mailboxes.includes(mailbox)) {
          const last = before.get(text);
          before.delete(text);
          // What nobody else has seen went with the mailbox, or has just got through.
          if (last && ![...known.values()].some((others) => others.get(text) === last)) settle(thing);
          continue;
        }
        const last = before.get(text);
        const value = values.get(thing);
        if (last?.value === value) continue;
        news.push(`${text}: ${value ?? 'nothing'}`);
        const alike = changes.filter((change) => change.value === value);
        let change = alike.findLast((one) => !isReplaced(thing, one));
        if (doing) {
          const over = new Set(last && [last, ...last.over]);
          // Put back to what it was, it is no change that another computer could see.
          const isPutBack = [...over].some((earlier) => earlier.value === value);
          // There are few themes. One that was chosen before, and is again on a computer that never saw it, is no change either.
          const isCommon =
            thing.section === 'Тема и оформление' && changes.some((one) => one.value === value);
          // Of two who set the same, one may take it back, and the other doesn't hear of it.
          const isOpen = isPutBack || isCommon || change !== undefined;
          if (change) change.isOpen = true;
          change = { by: computer, value, over, isOpen, ...doing };
          changes.push(change);
        }
        change ??= alike.at(-1);
        if (thing.answeredOn === computer && !doing && change?.isOpen !== false) {
          faults.push(
            `${text}: the answer on ${computer} was "${last?.value}", and it is ${value ?? 'nothing'}`,
          );
        }
        if (change) before.set(text, change);
        else before.delete(text);
      }
      return news;
    },

    /** The sections in which the person has set the same thing in two ways. */
    disputed: () => new Set([...things.values()].filter(isAsked).map(({ section }) => section)),

    /** From now on either of what was asked about may count. Gives what notes the answer, once it can be seen. */
    answer(computer: string, sections: readonly string[]): () => void {
      const asked = [...things.values()].filter(
        (thing) => sections.includes(thing.section) && isAsked(thing),
      );
      for (const thing of asked) {
        settle(thing);
        thing.answeredOn = undefined;
      }
      return () => {
        for (const thing of asked) thing.answeredOn = computer;
      };
    },

    /** What is wrong when all computers have met. */
    verdict(screens: ReadonlyMap<string, Screen>): string[] {
      const wrong = [...things.values()].flatMap((thing) => {
        const { mailbox, text } = thing;
        const found = [...screens].flatMap(([computer, { mailboxes, shown }]) => {
          if (mailbox && !mailboxes.includes(mailbox)) return [];
          const value = shown.find((belonging) => thingFor(belonging) === thing)?.value;
          return [{ computer, value }];
        });
        const isOpen = newest(thing).every((change) => change.isOpen);
        const values = new Set(found.map(({ value }) => value));
        if (values.size > 1 && !isOpen) {
          return `${text} is ${found.map(({ computer, value }) => `${value ?? 'nothing'} on ${computer}`).join(', ')}`;
        }
        if (found.length === 0 || isOpen) return [];
        const [value] = values;
        return newest(thing).some((change) => change.value === value)
          ? newest(thing).flatMap((change) => {
              // Whoever deletes what another changes at the same time may find it changed.
              const mayGive = change.value === value || change.value === undefined || change.isEarly;
              return mayGive || change.isOpen
                ? []
                : `${text}: "${change.value}" of ${change.by} is lost, it is ${value ?? 'nothing'}`;
            })
          : `${text} is ${value ?? 'nothing'} again, not ${newest(thing).map((change) => change.value ?? 'nothing')}`;
      });
      return [...faults, ...wrong];
    },
  };
}
export type Judge = ReturnType<typeof createJudge>;
