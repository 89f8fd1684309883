/*
 * Turns the server's flat folder list into a tree and answers questions about it: what can be
 * opened, moved or given subfolders, and which marks a folder inherits. Parents are worked out
 * from paths and delimiters, and missing ones are added as nodes without a folder. Each node links
 * to its parent and its children, so rows are counted downwards while ancestors and marks are
 * followed upwards. The other functions only read the finished tree.
 */
import type { Badge } from '../../shared/accounts/badge.ts';
import { isInbox, type MailFolder } from '../../shared/mail/folder.ts';
import { isProtectedFolder } from '../../shared/mail/folder-changes.ts';
import type { MoveDestination } from '../workspace/dialog-requests.ts';

/** A node of the folder tree. Without `folder` the server lists only folders below it. */
export type FolderNode = {
  path: string;
  name: string;
  folder: MailFolder | undefined;
  parent: FolderNode | undefined;
  children: FolderNode[];
};
/**
 * `nodes` holds the whole tree by path, including nodes without a folder; `roots` holds only the
 * top level.
 */
export type FolderNodes = { roots: FolderNode[]; nodes: Map<string, FolderNode> };
export type FolderMarks = Readonly<Record<string, Badge>>;

export function buildFolderTree(folders: readonly MailFolder[]): FolderNodes {
  // If a path is listed twice, the last folder wins and only one node is made.
  const byPath = new Map(folders.map((folder) => [folder.path, folder]));
  const nodes = new Map<string, FolderNode>();
  const roots: FolderNode[] = [];

  // Returns the node at a path, first creating it and any ancestors still missing. The recursion
  // ends because a parent's path is always shorter than its child's. The list may therefore name
  // children before their parents.
  function nodeAt(path: string, inheritedDelimiter: string): FolderNode {
    const known = nodes.get(path);
    if (known) return known;
    const folder = byPath.get(path);
    // An unlisted parent has no delimiter of its own and takes that of the child that led to it.
    // An empty delimiter is kept, since it marks a mailbox without levels.
    const delimiter = folder?.delimiter ?? inheritedDelimiter;
    const lastPart = delimiter ? path.slice(path.lastIndexOf(delimiter) + delimiter.length) : path;
    const node: FolderNode = {
      path,
      name: folder?.name || lastPart || path,
      folder,
      parent: undefined,
      children: [],
    };
    nodes.set(path, node);
    const parentPath = parentFolderPath(path, folder, delimiter);
    if (parentPath !== undefined) node.parent = nodeAt(parentPath, delimiter);
    // Runs once for each node, because a known path returns early above. No child is added twice.
    (node.parent?.children ?? roots).push(node);
    return node;
  }

  for (const path of byPath.keys()) nodeAt(path, '/');
  // The sort is stable, so the inbox moves to the front and the other folders keep the order of
  // the list.
  return { roots: roots.toSorted((a, b) => Number(isInbox(b.path)) - Number(isInbox(a.path))), nodes };
}

/** The parent's path, or undefined at the account's root. */
function parentFolderPath(
  path: string,
  folder: Pick<MailFolder, 'delimiter' | 'parentPath'> | undefined,
  delimiter: string | undefined,
): string | undefined {
  // Without a delimiter slashes are part of the name, so 'А/Б' stays at the top. An empty
  // `parentPath` states that the folder is at the root, even for 'INBOX.Sent'.
  if (!delimiter || folder?.parentPath === '') return undefined;
  const named = folder?.parentPath;
  if (named && named !== path) {
    const below = folder.delimiter === undefined ? named : named + delimiter;
    // The named parent is used only if the path really lies below it: for 'A/B' with the parent
    // 'A' the path must start with 'A/'. Otherwise the path is cut at its last delimiter.
    if (path.startsWith(below)) return named;
  }
  const end = path.lastIndexOf(delimiter);
  // A delimiter at position 0, as in '/A', would give an empty parent path, so such a folder
  // counts as top level.
  return end > 0 ? path.slice(0, end) : undefined;
}

/** The number of rows of each folder, including the visible ones below it. */
export function shownRows(
  roots: readonly FolderNode[],
  collapsed: ReadonlySet<string>,
): Map<FolderNode, number> {
  const counts = new Map<FolderNode, number>();
  function count(node: FolderNode): number {
    // A collapsed folder counts as one row, and the folders below it get no entry in the map. If
    // 'A' holds a collapsed 'B' with a child 'C', then 'B' has 1 row and 'A' has 2.
    const below = collapsed.has(node.path) ? [] : node.children;
    const rows = below.reduce((sum, child) => sum + count(child), 1);
    counts.set(node, rows);
    return rows;
  }
  roots.forEach(count);
  return counts;
}

/**
 * The nearest ancestor comes first and the top-level folder last. The inheritance of marks relies
 * on this order.
 */
export function folderAncestors(node: FolderNode | undefined): FolderNode[] {
  const ancestors: FolderNode[] = [];
  for (let above = node?.parent; above; above = above.parent) ancestors.push(above);
  return ancestors;
}

export function isOpenableFolder({ folder }: FolderNode): boolean {
  // An absent `selectable` counts as openable; only an explicit false prevents it.
  return folder !== undefined && folder.selectable !== false;
}

export function isMovableFolder({ folder }: FolderNode): boolean {
  return folder !== undefined && !isProtectedFolder(folder) && folder.delimiter !== '';
}

export function canCreateSubfolder(folder: MailFolder): boolean {
  return folder.canCreateChild !== false && folder.delimiter !== '';
}

/** Whether the folder can be moved there. Without a target this is the account's root. */
export function canMoveFolderInto(node: FolderNode, target: FolderNode | undefined): boolean {
  // A folder that is already at the top level can't be moved there again.
  if (!target) return node.parent !== undefined;
  if (!target.folder || !canCreateSubfolder(target.folder) || target === node.parent) return false;
  // Moving a folder into itself or below itself would cut the branch off from the tree.
  return target !== node && !folderAncestors(target).includes(node);
}

export function moveDestinations(node: FolderNode, nodes: FolderNodes['nodes']): MoveDestination[] {
  const places = [...nodes.values()].filter((target) => canMoveFolderInto(node, target));
  // The root has a label but no path, which tells it apart from the folders.
  return [
    ...(canMoveFolderInto(node, undefined) ? [{ label: 'Корень аккаунта' }] : []),
    ...places.map(({ path }) => ({ path, label: path })),
  ];
}

export function folderAppearanceOf(marks: FolderMarks, path: string): Badge {
  // Only the object's own keys count, so a folder named 'constructor' doesn't pick up an inherited
  // property as its mark.
  return (Object.hasOwn(marks, path) && marks[path]) || {};
}

/** Combines a folder's own mark with the one inherited from its ancestors. */
export function inheritAppearance(own: Badge, inherited: Badge): Badge {
  // Each part falls back by itself, and an empty string counts as not set. The result leaves out
  // parts that neither mark has.
  const color = own.color || inherited.color;
  const emoji = own.emoji || inherited.emoji;
  return { ...(color && { color }), ...(emoji && { emoji }) };
}

/** A folder's own mark and the inherited one, or undefined if the folder no longer exists. */
export function folderAppearanceWithInheritance(
  folders: readonly MailFolder[],
  path: string,
  marks: FolderMarks,
): { appearance: Badge; inheritedAppearance: Badge } | undefined {
  const node = buildFolderTree(folders).nodes.get(path);
  if (!node) return undefined;
  // Goes from the top-level folder down to the direct parent, so a nearer mark overrides a farther
  // one. With a colour on 'A' and an emoji on 'A/B', the folder 'A/B/C' inherits both.
  const inheritedAppearance = folderAncestors(node).reduceRight<Badge>(
    (inherited, above) => inheritAppearance(folderAppearanceOf(marks, above.path), inherited),
    {},
  );
  return { appearance: folderAppearanceOf(marks, path), inheritedAppearance };
}
