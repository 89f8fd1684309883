/** The ids of the rules of each mailbox, in their order. */
export type Orders = ReadonlyMap<string, readonly string[]>;

/** The person has put entries into another order. `over` are all moves that the person could know of then. */
type Move = { mailbox: string; order: readonly string[]; over: ReadonlySet<Move>; isEarly: boolean };

/** Compares only the entries that both lists have. */
function isSameOrder(one: readonly string[], other: readonly string[]): boolean {
  const common = one.filter((id) => other.includes(id));
  return common.join() === other.filter((id) => one.includes(id)).join();
}

/** Records who has moved which entry. In the end, the order of the last move must be on all computers. */
export function createOrderJudge() {
  const moves: Move[] = [];
  const last = new Map<string, Orders>();
  /** The last move that each computer has seen, by its name and the mailbox. */
  const known = new Map<string, Move>();
  const settled = new Set<Move>();

  return {
    look(computer: string, orders: Orders, action?: { isEarly: boolean }): void {
      for (const [mailbox, order] of orders) {
        const before = last.get(computer)?.get(mailbox) ?? [];
        if (isSameOrder(before, order)) continue;
        const place = `${computer} ${mailbox}`;
        const seen = known.get(place);
        const move = action
          ? { mailbox, order, over: new Set(seen && [seen, ...seen.over]), ...action }
          : moves.findLast((one) => one.mailbox === mailbox && isSameOrder(one.order, order));
        if (action && move) moves.push(move);
        if (move) known.set(place, move);
      }
      for (const mailbox of last.get(computer)?.keys() ?? []) {
        const move = known.get(`${computer} ${mailbox}`);
        if (orders.has(mailbox) || !move) continue;
        known.delete(`${computer} ${mailbox}`);
        // A move that no other computer has seen may be lost with the mailbox.
        if (![...known.values()].includes(move)) settled.add(move);
      }
      last.set(computer, orders);
    },

    /** The person has chosen one computer's list, so any order is fine. */
    settle(): void {
      for (const move of moves) settled.add(move);
    },

    verdict(): string[] {
      const mailboxes = new Set([...last.values()].flatMap((orders) => [...orders.keys()]));
      return [...mailboxes].flatMap((mailbox) => {
        const found = [...last].flatMap(([computer, orders]) =>
          orders.has(mailbox) ? [{ computer, order: orders.get(mailbox) ?? [] }] : [],
        );
        const text = found.map(({ computer, order }) => `${order.join()} on ${computer}`).join(' | ');
        if (found.some(({ order }) => !isSameOrder(order, found[0]?.order ?? []))) {
          return [`the rules of ${mailbox} are in different orders: ${text}`];
        }
        const newest = moves.filter(
          (move) => move.mailbox === mailbox && !moves.some(({ over }) => over.has(move)),
        );
        const isOpen = newest.every((move) => move.isEarly || settled.has(move));
        const isKept = newest.some(({ order }) => isSameOrder(order, found[0]?.order ?? []));
        if (isOpen || isKept) return [];
        return [
          `the rules of ${mailbox} are no longer in the order ${newest.map(({ order }) => order)}: ${text}`,
        ];
      });
    },
  };
}
