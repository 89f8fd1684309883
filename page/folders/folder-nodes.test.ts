/*
 * Checks the folder tree: how paths become parents and children, which moves are allowed and how
 * marks are inherited. Small helpers build folders from paths and reduce trees to nested arrays,
 * so each expectation shows the whole structure.
 */
import { expect, test } from 'vitest';
import type { MailFolder } from '../../shared/mail/folder.ts';
import {
  buildFolderTree,
  type FolderNode,
  folderAppearanceWithInheritance,
  isMovableFolder,
  moveDestinations,
} from './folder-nodes.ts';

/**
 * The name is the last part after a slash or a dot, whatever the delimiter. Fields given by a test
 * replace these defaults.
 */
const folder = (path: string, fields: Partial<MailFolder> = {}): MailFolder => ({
  path,
  name: path.split(/[/.]/).at(-1) ?? path,
  specialUse: null,
  delimiter: '/',
  ...fields,
});
/**
 * A leaf becomes its path and a parent becomes a pair of path and children: 'A' with 'A/B' below
 * it gives ['A', ['A/B']].
 */
const outline = (nodes: FolderNode[]): unknown[] =>
  nodes.map(({ path, children }) => (children.length > 0 ? [path, outline(children)] : path));

test.each<{ name: string; folders: MailFolder[]; tree: unknown[] }>([
  {
    name: 'folders below the inbox',
    folders: ['Archive', 'inbox', 'inbox.Sent', 'inbox.Sent.2024'].map((path) =>
      folder(path, { delimiter: '.' }),
    ),
    tree: [['inbox', [['inbox.Sent', ['inbox.Sent.2024']]]], 'Archive'],
  },
  {
    name: 'folders below a namespace that counts as the root',
    folders: [folder('INBOX', { delimiter: '.' }), folder('INBOX.Sent', { delimiter: '.', parentPath: '' })],
    tree: ['INBOX', 'INBOX.Sent'],
  },
  {
    name: 'folders whose parents are not listed',
    folders: [folder('Work/Projects/A')],
    tree: [['Work', [['Work/Projects', ['Work/Projects/A']]]]],
  },
  {
    name: 'a flat mailbox with slashes in its names',
    folders: [folder('А/Б', { delimiter: '' }), folder('А', { delimiter: '' })],
    tree: ['А/Б', 'А'],
  },
])('$name are shown as a tree', ({ folders, tree }) => {
  // Array order matters in this comparison, so the first case also checks that the inbox comes
  // before 'Archive', even in lower case and listed second.
  expect(outline(buildFolderTree(folders).roots)).toEqual(tree);
});

test('a folder can be moved to the top level and into suitable folders, but not into itself', () => {
  const { nodes } = buildFolderTree([
    folder('INBOX'),
    folder('Sent', { specialUse: '\\Sent' }),
    folder('A'),
    folder('A/B'),
    folder('A/B/C'),
    folder('Closed', { canCreateChild: false }),
    folder('X/Y'),
  ]);
  const destinations = (path: string) => {
    const node = nodes.get(path);
    return node && moveDestinations(node, nodes).map(({ label }) => label);
  };
  // 'A' is missing because it is already the parent, 'A/B' and 'A/B/C' because a folder can't go
  // into itself, and 'Closed' because it takes no subfolders. 'X' exists only as a node implied by
  // 'X/Y'.
  expect(destinations('A/B')).toEqual(['Корень аккаунта', 'INBOX', 'Sent', 'X/Y']);
  // 'A' is already at the top level, so the account's root isn't offered.
  expect(destinations('A')).toEqual(['INBOX', 'Sent', 'X/Y']);
  const movable = [...nodes.values()].filter(isMovableFolder).map(({ path }) => path);
  // The inbox and the sent folder are protected, and 'X' has no folder of its own to move.
  // 'Closed' refuses subfolders but can itself be moved.
  expect(movable).toEqual(['A', 'A/B', 'A/B/C', 'Closed', 'X/Y']);
});

test('a folder inherits emoji and colour separately, each from the nearest folder above', () => {
  const folders = [folder('A'), folder('A/B'), folder('A/B/C')];
  const marks = {
    A: { emoji: '🗂️', color: '#111111' },
    'A/B': { emoji: '🏛️' },
    'A/B/C': { color: '#222222' },
  };
  // The emoji comes from 'A/B', the nearest folder above that has one. 'A/B' has no colour, so
  // that comes from 'A'. The folder's own colour stays out of the inherited mark.
  expect(folderAppearanceWithInheritance(folders, 'A/B/C', marks)).toEqual({
    appearance: { color: '#222222' },
    inheritedAppearance: { emoji: '🏛️', color: '#111111' },
  });
  expect(folderAppearanceWithInheritance(folders, 'gone', marks)).toBeUndefined();
});
