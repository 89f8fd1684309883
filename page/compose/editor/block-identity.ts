import type { ComposeBlock } from '../../../shared/compose/compose-document.ts';

const keys = new WeakMap<ComposeBlock, number>();
let lastKey = 0;

/** A React key for each block that survives editing, moving and removing, so that its field keeps the caret. */
export function blockKey(block: ComposeBlock): number {
  let key = keys.get(block);
  if (key === undefined) {
    lastKey += 1;
    key = lastKey;
    keys.set(block, key);
  }
  return key;
}

export function keepBlockKey(before: ComposeBlock, after: ComposeBlock): void {
  keys.set(after, blockKey(before));
}
