import { useState } from 'react';

/**
 * Which branches of a tree are collapsed. `chain` leads from the top to the selected entry: whenever it changes, the
 * branches above that entry open, so that it can be seen; the user may close them again.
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
