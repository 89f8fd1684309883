/*
 * Shows that an equal value is skipped, while `count` going from undefined to 1 reaches the
 * listener once.
 */
import { expect, test } from 'vitest';
import { createStore } from './store.ts';

test('listeners are called only when something has changed', () => {
  const store = createStore<{ name: string; count?: number }>({ name: 'Почта' });
  const heard: object[] = [];
  store.subscribe(() => heard.push(store.get()));
  store.set({ name: 'Почта' });
  store.set({ name: 'Почта', count: 1 });
  expect(heard).toEqual([{ name: 'Почта', count: 1 }]);
});
