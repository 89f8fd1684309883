import { useState } from 'react';

/**
 * The collapsed branches of a tree. `chain` holds the ids from the top to the selected entry. Whenever it changes,
 * the branches above that entry open.
 */
export function useCollapsedBranches(chain: readonly string[]) {
  const [collapsed, setCollapsed] = useState<ReadonlySet<string>>(new Set());
  const [shownChain, setShownChain] = useState('');

  const key = JSON.stringify(chain);
  if (key !== shownChain) {
    setShownChain(key);
    setCollapsed(collapsed.difference(new Set(chain.slice(0, -1))));
  }
  return {
    collapsed,
    toggle: (branch: string) => setCollapsed((known) => known.symmetricDifference(new Set([branch]))),
    expand: (branch: string) => setCollapsed((known) => known.difference(new Set([branch]))),
  };
}
