/** A clock that only the test moves, so that events can be played in any order without waiting. */
export class VirtualTime {
  now = 0;
  #waiting: { at: number; run: () => void }[] = [];

  after = (delay: number, run: () => void): (() => void) => {
    const entry = { at: this.now + delay, run };
    this.#waiting.push(entry);
    return () => {
      this.#waiting = this.#waiting.filter((other) => other !== entry);
    };
  };

  async pass(duration: number): Promise<void> {
    const end = this.now + duration;
    await settled();
    for (;;) {
      const next = this.#waiting.toSorted((a, b) => a.at - b.at)[0];
      if (!next || next.at > end) break;
      this.#waiting = this.#waiting.filter((entry) => entry !== next);
      this.now = next.at;
      next.run();
      await settled();
    }
    this.now = end;
  }
}

async function settled(): Promise<void> {
  for (let turn = 0; turn < 20; turn += 1) await Promise.resolve();
}
