/*
 * Reads and rewrites list items as copies, leaving the given block or item unchanged, so callers
 * needn't know whether an item is a string or an object with a tick.
 */
import type { ListBlock } from '../../../shared/compose/compose-document.ts';

/** The text of an item, or a task with its tick. */
export type ListItem = ListBlock['items'][number];

export const itemsOf = (block: ListBlock): readonly ListItem[] => block.items;
export const withItems = (block: ListBlock, items: readonly ListItem[]) => ({ ...block, items }) as ListBlock;

export const newItem = ({ type }: ListBlock, text = ''): ListItem =>
  type === 'checklist' ? { text, checked: false } : text;
export const itemText = (item: ListItem) => (typeof item === 'string' ? item : item.text);
/**
 * A task keeps its tick, because only its text is replaced.
 */
export const withItemText = (item: ListItem, text: string): ListItem =>
  typeof item === 'string' ? text : { ...item, text };
