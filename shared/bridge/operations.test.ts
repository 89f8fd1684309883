import { expect, test } from 'vitest';
import { bridgeOperations } from './operations.ts';

test('the bridge offers 134 operations, no two features under one name', () => {
  const features = import.meta.glob<Record<string, object>>('../*/operations.ts', { eager: true });
  delete features['./operations.ts'];
  const names = Object.values(features).flatMap((module) => Object.values(module).flatMap(Object.keys));
  // If two tables had an equal name, joining them would silently drop one operation.
  expect(['getState', ...names].toSorted()).toEqual(Object.keys(bridgeOperations).toSorted());
  expect(names).toHaveLength(133);
});
