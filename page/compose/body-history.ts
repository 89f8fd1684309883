import { COMPOSE_BLOCKS_MAX } from '../../shared/compose/compose-document.ts';
import type { ComposeDraftState } from './compose-draft.ts';
import { newParagraph } from './editor/blocks.ts';

export type LetterBody = Pick<ComposeDraftState, 'text' | 'bodyDocument'>;

/** Undo takes back text typed without a pause in pieces of this length. */
const STEP_MS = 1_000;
const MAX_STEPS = COMPOSE_BLOCKS_MAX;
/** Long letters keep fewer steps, because each step of plain text is a full copy of it. */
const MAX_CHARACTERS = 20_000_000;

/** Undo and redo for the whole body. The browser's own undo forgets a text when its field is split or removed. */
export class BodyHistory {
  #past: LetterBody[] = [];
  #future: LetterBody[] = [];
  #stepBegan = Number.NEGATIVE_INFINITY;

  record(before: LetterBody, after: LetterBody, now: number): void {
    this.#future = [];
    const isTyped = isTyping(before, after);
    if (isTyped && now - this.#stepBegan < STEP_MS) return;
    this.#past.push(before);
    this.#stepBegan = isTyped ? now : Number.NEGATIVE_INFINITY;
    let characters = this.#past.reduce((total, { text }) => total + text.length, 0);
    while (this.#past.length > MAX_STEPS || (characters > MAX_CHARACTERS && this.#past.length > 1)) {
      characters -= this.#past.shift()?.text.length ?? 0;
    }
  }

  undo(current: LetterBody): LetterBody | undefined {
    return this.#step(this.#past, this.#future, current);
  }

  redo(current: LetterBody): LetterBody | undefined {
    return this.#step(this.#future, this.#past, current);
  }

  #step(from: LetterBody[], to: LetterBody[], current: LetterBody): LetterBody | undefined {
    const body = from.pop();
    if (!body) return undefined;
    to.push(current);
    this.#stepBegan = Number.NEGATIVE_INFINITY;
    // A letter with blocks keeps them, even if the first block is undone.
    if (!current.bodyDocument || body.bodyDocument) return body;
    return { ...body, bodyDocument: { blocks: [newParagraph(body.text)] } };
  }
}

function isTyping(before: LetterBody, after: LetterBody): boolean {
  return (
    Math.abs(after.text.length - before.text.length) <= 1 &&
    before.bodyDocument?.blocks.length === after.bodyDocument?.blocks.length
  );
}
