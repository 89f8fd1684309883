import { isHabitual, withoutMaker } from './actions.ts';
import { createOrderJudge, type Orders } from './order-judge.ts';
import type { ShownSetting } from './shown-settings.ts';

/** The maximum number of entries by section, and whether it applies to each mailbox separately. */
const LIMITS: Record<string, { max: number; isOfMailbox?: true }> = {
  'Загрузка внешних изображений': { max: 41, isOfMailbox: true },
  'Настройки редактора писем': { max: 20, isOfMailbox: true },
  'Сохранённые поиски': { max: 30 },
  'Почтовые правила': { max: 50 },
};

/** A setting was changed or removed. `over` are all changes that the person could know of then. */
type Change = {
  by: string;
  value: string | undefined;
  over: ReadonlySet<Change>;
  /** Made before the computer first signed in: if others have changed the same setting, theirs wins at the first sync. */
  isEarly: boolean;
  /** True if chance or an answer of the person decided which change wins. */
  isOpen: boolean;
  /** True once its computer has synced. Until then others are asked about what it has replaced. */
  isTold: boolean;
  /** True if another computer still had chosen what was deleted here. An answer may have chosen something else since. */
  wasChosen?: true;
};
type Thing = {
  section: string;
  mailbox: string | undefined;
  text: string;
  changes: Change[];
  /** The computer on which the person last answered a question about this setting, and what others had yet to tell. */
  answer?: { computer: string; untold: readonly Change[] } | undefined;
};
type Screen = {
  isOnline: boolean;
  mailboxes: readonly string[];
  shown: readonly ShownSetting[];
  orders: Orders;
};

/** Returns whether a mailbox or group uses this signature, or a group is inside this one. */
const isChosenIn = (shown: readonly ShownSetting[], { section, text }: Thing) =>
  shown.some((other) => other.section === section && text.endsWith(` · ${other.value}`));

/**
 * Records who has changed which setting and who knew of it. In the end, all computers must have the latest changes,
 * and replaced or deleted values must not return.
 */
export function createJudge() {
  const things = new Map<string, Thing>();
  /** For each computer, the last seen change of each setting. */
  const known = new Map<string, Map<string, Change>>();

  const faults: string[] = [];
  const orderJudge = createOrderJudge();
  /** Settings made alike by hand are no longer alike once the person has changed one of them. */
  let hasChangedHabits = false;
  const mailboxesOf = new Map<string, readonly string[]>();

  const isReplaced = ({ changes }: Thing, change: Change) => changes.some(({ over }) => over.has(change));
  const newest = (thing: Thing) => thing.changes.filter((change) => !isReplaced(thing, change));
  const isDisputed = ({ changes }: Thing) => {
    const told = changes.filter(({ isTold }) => isTold);
    const counting = changes.filter((change) => !told.some(({ over }) => over.has(change)));
    return new Set(counting.map(({ value }) => value)).size > 1;
  };

  /** Returns whether all computers together have more entries than the limit. */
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

  /** Allows any of the values from now on. */
  function settle({ changes }: Thing): void {
    for (const change of changes) change.isOpen = true;
  }

  /** A value can move to another place of its section, such as a signature that becomes a template. */
  const isKnownIn = (section: string, value: string) =>
    [...things.values()].some(
      (thing) => thing.section === section && thing.changes.some((change) => change.value === value),
    );

  function thingFor({ section, mailbox, name }: ShownSetting): Thing {
    const text = [section, mailbox, name].filter(Boolean).join(' · ');
    const thing = things.get(text) ?? { section, mailbox, text, changes: [] };
    things.set(text, thing);
    return thing;
  }

  return {
    /**
     * Compares the screen with the last one and returns the differences as text. They are the person's own changes if
     * `action` is set, and otherwise came from elsewhere.
     */
    look(
      computer: string,
      { isOnline, mailboxes, shown, orders }: Screen,
      action?: { isEarly: boolean },
    ): string[] {
      orderJudge.look(computer, orders, action);
      const values = new Map(shown.map((setting) => [thingFor(setting), setting.value]));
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
        if (isOnline && !action) for (const change of changes) change.isTold ||= change.by === computer;
        if (mailbox && !mailboxes.includes(mailbox)) {
          const last = before.get(text);
          before.delete(text);
          // A change that no other computer has seen may be lost with the mailbox, or may just have been sent.
          if (last && ![...known.values()].some((others) => others.get(text) === last)) settle(thing);
          continue;
        }
        const last = before.get(text);
        const value = values.get(thing);
        const deleted = value === undefined ? [] : newest(thing).filter((one) => one.value === undefined);
        if (deleted.length > 0 && isChosenIn(shown, thing)) for (const one of deleted) one.wasChosen = true;
        if (last?.value === value) continue;
        news.push(`${text}: ${value ?? 'nothing'}`);
        const alike = changes.filter((change) => change.value === value);
        let change = alike.findLast((one) => !isReplaced(thing, one));
        if (action) {
          if (last && isHabitual(text)) hasChangedHabits = true;
          const over = new Set(last && [last, ...last.over]);
          // A value that was there before can return and go again without another computer noticing it.
          const isOpen = isHabitual(text) || alike.length > 0;
          if (change) change.isOpen = true;
          change = { by: computer, value, over, isOpen, isTold: false, ...action };
          changes.push(change);
        }
        change ??= alike.at(-1);
        if (!change && value !== undefined && !isKnownIn(thing.section, value)) {
          faults.push(`${text} is ${value} on ${computer}, which nobody has made`);
        }
        if (!change && value !== undefined) {
          // It has come with a mailbox that has another name now.
          change = { by: computer, value, over: new Set(), isOpen: true, isTold: true, isEarly: false };
          changes.push(change);
        }
        // Another computer may have changed the chosen value, and only now tell it.
        const isLater = alike.some((one) => {
          const [replaced] = one.over;
          const isUntold = thing.answer?.untold.includes(one) && replaced?.value === last?.value;
          return isUntold || (last && one.over.has(last));
        });
        if (thing.answer?.computer === computer && !action && !isLater && change?.isOpen !== false) {
          faults.push(
            `${text}: the answer on ${computer} was "${last?.value}", and it is ${value ?? 'nothing'}`,
          );
        }
        if (change) before.set(text, change);
        else before.delete(text);
      }
      return news;
    },

    /** The sections with settings that have conflicting changes. */
    disputed: () => new Set([...things.values()].filter(isAsked).map(({ section }) => section)),

    /**
     * Allows any of the conflicting values from now on. The returned function records the answer once its result is visible.
     */
    answer(computer: string, sections: readonly string[]): () => void {
      const asked = [...things.values()].filter(
        (thing) => sections.includes(thing.section) && isAsked(thing),
      );
      if (sections.includes('Почтовые правила')) orderJudge.settle();
      for (const thing of asked) {
        settle(thing);
        thing.answer = undefined;
      }
      return () => {
        for (const thing of asked) {
          const untold = thing.changes.filter(({ by, isTold }) => by !== computer && !isTold);
          thing.answer = { computer, untold };
        }
      };
    },

    /** Returns the faults after all computers have synced. */
    verdict(screens: ReadonlyMap<string, Screen>): string[] {
      const wrong = [...things.values()].flatMap((thing) => {
        const { mailbox, text } = thing;
        const found = [...screens].flatMap(([computer, { mailboxes, shown }]) => {
          if (mailbox && !mailboxes.includes(mailbox)) return [];
          const value = shown.find((setting) => thingFor(setting) === thing)?.value;
          return [{ computer, value }];
        });
        const isOpen = newest(thing).every((change) => change.isOpen);
        const values = new Set(found.map(({ value }) => value));
        if (values.size > 1 && !isOpen) {
          return `${text} is ${found.map(({ computer, value }) => `${value ?? 'nothing'} on ${computer}`).join(', ')}`;
        }
        if (found.length === 0 || isOpen) return [];
        // What another computer has chosen meanwhile may return after it was deleted.
        const isChosen =
          newest(thing).some(({ wasChosen }) => wasChosen) ||
          [...screens.values()].some(({ shown }) => isChosenIn(shown, thing));
        // Two computers have put groups inside each other, which the program separates.
        const isSeparated = [...screens.values()].some(({ shown }) =>
          newest(thing).some(({ value }) => shown.some(({ name }) => name === `${value} внутри`)),
        );
        if (isChosen || isSeparated) return [];
        const [value] = values;
        return newest(thing).some((change) => change.value === value)
          ? newest(thing).flatMap((change) => {
              // If one computer deletes a setting while another changes it, the change may win.
              const mayGive = change.value === value || change.value === undefined || change.isEarly;
              return mayGive || change.isOpen
                ? []
                : `${text}: "${change.value}" of ${change.by} is lost, it is ${value ?? 'nothing'}`;
            })
          : `${text} is ${value ?? 'nothing'} again, not ${newest(thing).map((change) => change.value ?? 'nothing')}`;
      });
      const doubled = [...screens].flatMap(([computer, { shown }]) => {
        const texts = shown.map(({ section, mailbox, name, value }) =>
          [section, mailbox, hasChangedHabits ? name : withoutMaker(name), value].join(' · '),
        );
        return texts.flatMap((text, index) =>
          texts.indexOf(text) < index ? [`${text} is there twice on ${computer}`] : [],
        );
      });
      return [...faults, ...wrong, ...doubled, ...orderJudge.verdict()];
    },
  };
}
export type Judge = ReturnType<typeof createJudge>;
