import { useSyncExternalStore } from 'react';
import type { ComposeTemplate } from '../../shared/compose/compose-preferences.ts';
import { createStore } from '../kit/state/store.ts';

/** What was typed into the templates panel of one account. */
type UnfinishedTexts = {
  /** The last one is shown, the others return after it. */
  templates: readonly ComposeTemplate[];
  signature: string | undefined;
};

const NOTHING: UnfinishedTexts = { templates: [], signature: undefined };

/** By account. Kept outside of the panel, because Escape closes it together with the letter. */
const { get, set, subscribe } = createStore<Record<string, UnfinishedTexts>>({});

/** These texts stay until they are saved or cancelled, or until the program ends. */
export function useUnfinishedTexts(accountId: string) {
  const read = () => get()[accountId] ?? NOTHING;
  const change = (texts: Partial<UnfinishedTexts>) => set({ [accountId]: { ...read(), ...texts } });
  const without = (id: string) => read().templates.filter((template) => template.id !== id);
  return {
    ...useSyncExternalStore(subscribe, read),
    keepSignature: (signature: string | undefined) => change({ signature }),
    keepTemplate: (template: ComposeTemplate) => change({ templates: [...without(template.id), template] }),
    dropTemplate: (id: string) => change({ templates: without(id) }),
  };
}
