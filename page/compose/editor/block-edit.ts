import type { ComposeBlock } from '../../../shared/compose/compose-document.ts';

/** A changed list of blocks and the new place of the caret. If the list is the same, only the caret moves. */
export type BlockEdit = {
  blocks: readonly ComposeBlock[];
  index: number;
  /** The field's number in its block, from 0; -1 is the last item of a list and the first field of other blocks. */
  field?: number;
  /** The caret's offset in the field's text. */
  caret?: number;
};

/** A field of a block with its text and selection. */
export type FieldPlace = {
  index: number;
  field: number;
  text: string;
  start: number;
  end: number;
  /** True when all fields of the block are empty. */
  isBlockEmpty: boolean;
};
