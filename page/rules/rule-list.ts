/*
 * Keeps the rules in a store and exchanges them with the desktop bridge. Loading and saving share
 * one path, which puts the returned rules into display order and stores them unless a newer
 * request has begun. A failed request leaves the rules as they were and sets the error.
 */
import type { MailRule } from '../../shared/rules/mail-rule.ts';
import { requireDesktopBridge } from '../kit/process/bridge.ts';
import { errorMessage } from '../kit/process/error-message.ts';
import { trackNewestRequest } from '../kit/state/newest-request.ts';
import { createStore } from '../kit/state/store.ts';
import { orderRulesForDisplay } from './edited-rule.ts';

/**
 * `rules` is `undefined` until a first answer arrives, which is different from an empty list.
 * `isBusy` covers saving only, not loading.
 */
type State = { rules: MailRule[] | undefined; isBusy: boolean; error: string };

/** The stored rules. Every change saves the whole list and shows the stored result. */
export function createRuleList() {
  const store = createStore<State>({ rules: undefined, isBusy: false, error: '' });
  const requests = trackNewestRequest();

  /** Ignores answers to earlier requests, which hold an older list. */
  async function show(answer: Promise<MailRule[]>): Promise<boolean> {
    const isNewest = requests.begin();
    store.set({ error: '' });
    try {
      const rules = orderRulesForDisplay(await answer);
      if (isNewest()) store.set({ rules });
      // Reports that this request succeeded, even when a newer one kept its answer from being
      // shown.
      return true;
    } catch (error) {
      if (isNewest()) store.set({ error: errorMessage(error, 'Не удалось сохранить правила.') });
      return false;
    }
  }

  return {
    get: store.get,
    subscribe: store.subscribe,
    load: () => show(requireDesktopBridge().getMailRules()),
    loadAnew() {
      // Dropping the old rules first brings back the loading state and blocks edits based on them.
      store.set({ rules: undefined });
      return this.load();
    },
    /** Returns whether the list was saved. */
    async save(rules: MailRule[]): Promise<boolean> {
      // A second save during the first is refused and sends nothing, because its array was built
      // from rules that are about to be replaced.
      if (store.get().isBusy) return false;
      store.set({ isBusy: true });
      const saved = await show(requireDesktopBridge().setMailRules(rules));
      store.set({ isBusy: false });
      return saved;
    },
    clearError: () => store.set({ error: '' }),
  };
}
