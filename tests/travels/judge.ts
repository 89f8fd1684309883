import { isHabitual, withoutMaker } from './actions.ts';
import { createOrderJudge, type Orders } from './order-judge.ts';
import { MAILBOXES, type ShownSetting } from './shown-settings.ts';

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
  /** True if the computer didn't know then that the mailbox is connected for all devices. */
  isOwn: boolean;
};
/** The person's last answer about a setting. */
type Answer = {
  computer: string;
  /** What the others had told, if it still stands at the service. Then what they have made of it counts, too. */
  theirs: readonly Change[];
  /** What the others had yet to tell. */
  untold: readonly Change[];
};
type Thing = {
  section: string;
  mailbox: string | undefined;
  text: string;
  changes: Change[];
  answer?: Answer | undefined;
};
type Screen = {
  isOnline: boolean;
  mailboxes: readonly string[];
  /** The mailboxes that are connected for all devices, as far as the computer knows. */
  connected: readonly string[];
  shown: readonly ShownSetting[];
  orders: Orders;
};

/** Settings of a single mailbox are in the server copy. Of the others, only these are. */
const NOTICES = 'Уведомления';
const NO_THING: Thing = { section: '', mailbox: undefined, text: '', changes: [] };

/** Returns whether a computer can't show that a group is inside another one, because one of the two is gone. */
function lacksGroup(shown: readonly ShownSetting[], { text }: Thing, places: readonly Change[]): boolean {
  const [, inner] = / · (\S+) внутри$/.exec(text) ?? [];
  const groups = [inner, ...places.map(({ value }) => value)].filter((id) => id !== undefined);
  return inner !== undefined && groups.some((id) => !shown.some(({ name }) => name === id));
}

/** Returns whether a value is one of those chosen in an answer, or what others have made of these before they could know. */
const follows = (
  value: string | undefined,
  chosen: readonly (string | undefined)[],
  untold: readonly Change[],
): boolean =>
  chosen.includes(value) ||
  untold.some((change) => {
    const [replaced] = change.over;
    const others = untold.filter((one) => one !== change);
    return change.value === value && follows(replaced?.value, chosen, others);
  });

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
  /** Full lists that the person has kept on one computer. What others add later can equal one of these entries. */
  const keptLists = new Set<string>();
  const mailboxesOf = new Map<string, readonly string[]>();

  const isReplaced = ({ changes }: Thing, change: Change) => changes.some(({ over }) => over.has(change));
  const newest = (thing: Thing) => thing.changes.filter((change) => !isReplaced(thing, change));
  /** The changes that a computer can be asked about: others don't know yet what an untold one has replaced. */
  const counting = ({ changes }: Thing) =>
    changes.filter(
      (change) => !changes.some((later) => later.over.has(change) && (later.isTold || !change.isTold)),
    );
  /** Returns whether a computer has deleted a group without knowing that another one had moved it. */
  function isMovedElsewhere(group: Thing): boolean {
    const place = `${group.text} внутри`;
    const moves = newest(things.get(place) ?? NO_THING);
    const isKnownTo = (computer: string, move: Change) => known.get(computer)?.get(place) === move;
    return newest(group).some(
      ({ by, value }) => value === undefined && moves.some((move) => !isKnownTo(by, move)),
    );
  }
  const isDisputed = (thing: Thing) =>
    new Set(counting(thing).map(({ value }) => value)).size > 1 || isMovedElsewhere(thing);

  const isDeleted = (text: string) => newest(things.get(text) ?? NO_THING).some(({ value }) => !value);
  /** Returns whether a person has chosen this signature for a mailbox or group there and hasn't changed that since. */
  const isChosenIn = (shown: readonly ShownSetting[], { section, text }: Thing) =>
    shown.some(
      (other) =>
        `${section} · ${other.value}` === text &&
        newest(thingFor(other)).some(({ value, isOpen }) => isOpen || value === other.value),
    );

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

  /** A group that others have deleted stays where a mailbox of that computer alone was put into it meanwhile. */
  function isGroupWithOwn({ section, text }: Thing): boolean {
    const id = text.split(/ · (?:в )?/).at(-1);
    const members = [...things.values()].filter((one) => one.text.endsWith(` · в ${id}`));
    return (
      isDeleted(`${section} · ${id}`) &&
      members.some((one) => newest(one).some(({ value, isOwn }) => value && isOwn))
    );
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
      { isOnline, mailboxes, connected, shown, orders }: Screen,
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
        if (mailbox && !mailboxes.includes(mailbox)) {
          const last = before.get(text);
          before.delete(text);
          // A change that no other computer has seen may be lost with the mailbox, or may just have been sent.
          if (last && ![...known.values()].some((others) => others.get(text) === last)) settle(thing);
          continue;
        }
        if (isOnline && !action) for (const change of changes) change.isTold ||= change.by === computer;
        const last = before.get(text);
        const value = values.get(thing);
        if (last?.value === value || (last && !value && lacksGroup(shown, thing, [last]))) continue;
        news.push(`${text}: ${value ?? 'nothing'}`);
        const alike = changes.filter((change) => change.value === value);
        let change = alike.findLast((one) => !isReplaced(thing, one));
        if (action) {
          // No mailbox is in these groups at first.
          if (isHabitual(text) && (last || text.includes(' · в '))) hasChangedHabits = true;
          const over = new Set(last && [last, ...last.over]);
          // A value that was there before can return and go again without another computer noticing it.
          const isOpen = isHabitual(text) || alike.length > 0;
          if (change) change.isOpen = true;
          const isOwn = !connected.includes(mailbox ?? '');
          change = { by: computer, value, over, isOpen, isTold: false, isOwn, ...action };
          changes.push(change);
        }
        change ??= alike.at(-1);
        if (!change && value !== undefined && !isKnownIn(thing.section, value)) {
          faults.push(`${text} is ${value} on ${computer}, which nobody has made`);
        }
        if (!change && value !== undefined) {
          // It has come with a mailbox that has another name now.
          const over = new Set<Change>();
          change = {
            by: computer,
            value,
            over,
            isOpen: true,
            isTold: true,
            isEarly: false,
            isOwn: false,
          };
          changes.push(change);
        }
        const { theirs = [], untold = [] } = thing.answer ?? {};
        const isLater =
          follows(value, [last?.value, ...theirs.map((one) => one.value)], untold) ||
          (last && alike.some(({ over }) => over.has(last)));
        const isUndone = !isLater && change?.isOpen !== false;
        if (thing.answer?.computer === computer && !action && isUndone) {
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
    answer(
      computer: string,
      sections: readonly string[],
      { takesTheirs, isAboutCopy = false }: { takesTheirs: boolean; isAboutCopy?: boolean },
    ): () => void {
      // Keeping one's own settings changes nothing in the server copy.
      const replacesTheirs = !takesTheirs && !isAboutCopy;
      const isAbout = ({ section, mailbox }: Thing) =>
        sections.includes(section) && !(isAboutCopy && mailbox === undefined && section !== NOTICES);
      const asked = [...things.values()].filter((thing) => isAbout(thing) && isAsked(thing));
      const seen = known.get(computer) ?? new Map<string, Change>();
      const isOfOthers = ({ by }: Change) => by !== computer;
      const answers = asked.map((thing) => {
        const told = counting(thing).filter((change) => isOfOthers(change) && change.isTold);
        const untold = thing.changes.filter((change) => isOfOthers(change) && !change.isTold);
        const own = seen.get(thing.text);
        // What this computer has itself replaced is no question, nor is the deletion of what it never had.
        const isQuestion =
          own &&
          told.some(
            (change) =>
              !own.over.has(change) && (change.value !== undefined || !own.over.isDisjointFrom(change.over)),
          ) &&
          counting(thing).includes(own) &&
          !isCrowded(thing);
        // An earlier answer or the first meeting may have decided between these.
        const isNew = ![own, ...told].some((change) => change?.isOpen || change?.isEarly);
        // A sync that hasn't ended may have told more.
        const chosen = takesTheirs ? [...told, ...untold] : [own];
        return { thing, told, untold, wanted: isQuestion && isNew ? chosen : [] };
      });
      const isListKept = !takesTheirs && isAboutCopy;
      for (const thing of asked) if (isListKept && isCrowded(thing)) keptLists.add(thing.section + computer);
      if (sections.includes('Почтовые правила')) orderJudge.settle();
      for (const thing of asked) {
        settle(thing);
        thing.answer = undefined;
      }
      return () => {
        for (const { thing, told, untold, wanted } of answers) {
          const value = seen.get(thing.text)?.value;
          const values = wanted.map((change) => change?.value);
          // A signature that is no longer there can't be chosen.
          const isThere = (text = '') =>
            !things.has(`${thing.section} · ${text}`) || seen.get(`${thing.section} · ${text}`)?.value;
          // One that is used for a mailbox of this computer can't be deleted.
          const isUsed = [...seen.values()].some((one) => `${thing.section} · ${one.value}` === thing.text);
          const canBe = values.every((wish) => (wish === undefined ? !isUsed : isThere(wish)));
          if (wanted.length > 0 && !values.includes(value) && canBe) {
            faults.push(
              `${thing.text}: the person has chosen "${values}" on ${computer}, and it is ${value}`,
            );
          }
          // A sync of the copy or of the document alone may have told more.
          thing.answer = { computer, theirs: replacesTheirs ? [] : [...told, ...untold], untold };
        }
      };
    },

    /** Returns the faults after all computers have synced. */
    verdict(screens: ReadonlyMap<string, Screen>): string[] {
      const wrong = [...things.values()].flatMap((thing) => {
        const { mailbox, text } = thing;
        const found = [...screens].flatMap(([computer, { mailboxes, shown }]) => {
          if (mailbox && !mailboxes.includes(mailbox)) return [];
          if (lacksGroup(shown, thing, newest(thing))) return [];
          const value = shown.find((setting) => thingFor(setting) === thing)?.value;
          return [{ computer, value }];
        });
        const isOpen = newest(thing).every((change) => change.isOpen);
        const values = new Set(found.map(({ value }) => value));
        if (isGroupWithOwn(thing)) return [];
        // A deleted signature stays where it was chosen meanwhile, and elsewhere the choice goes with it.
        const isChosen = [...screens.values()].some(({ shown }) => isChosenIn(shown, thing));
        if (isChosen && newest(thing).some(({ value }) => !value)) return [];
        if (newest(thing).some(({ value }) => isDeleted(`${thing.section} · ${value}`))) return [];
        if (values.size > 1 && !isOpen) {
          return `${text} is ${found.map(({ computer, value }) => `${value ?? 'nothing'} on ${computer}`).join(', ')}`;
        }
        if (found.length === 0 || isOpen) return [];
        // Two computers have put groups inside each other, which the program separates.
        const isSeparated = [...screens.values()].some(({ shown }) =>
          newest(thing).some(({ value }) => shown.some(({ name }) => name === `${value} внутри`)),
        );
        if (isSeparated) return [];
        const [value] = values;
        const isConnected = [...screens.values()].some(({ connected }) => connected.includes(mailbox ?? ''));
        const kept = newest(thing).filter((change) => change.value === value);
        return kept.length > 0
          ? newest(thing).flatMap((change) => {
              // A look for all devices covers one that a computer has given its own mailbox.
              const isCovered =
                thing.section === MAILBOXES && change.isOwn && !kept.some(({ isOwn }) => isOwn);
              // The connection has ended, and a computer that joins only now brings the mailbox as its own.
              const isEnded =
                !change.isOwn && !isConnected && kept.every(({ isOwn, isEarly }) => isOwn && isEarly);
              // If one computer deletes a setting while another changes it, the change may win.
              const mayGive = change.value === value || change.value === undefined || change.isEarly;
              return mayGive || isCovered || isEnded || change.isOpen
                ? []
                : `${text}: "${change.value}" of ${change.by} is lost, it is ${value ?? 'nothing'}`;
            })
          : `${text} is ${value ?? 'nothing'} again, not ${newest(thing).map((change) => change.value ?? 'nothing')}`;
      });
      const doubled = [...screens].flatMap(([computer, { shown }]) => {
        const compared = shown.filter(({ section }) => !keptLists.has(section + computer));
        const texts = compared.map(({ section, mailbox, name, value }) =>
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
