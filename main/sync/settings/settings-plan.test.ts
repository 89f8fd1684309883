/*
 * Runs one mailbox name through the comparison of two sides with their baselines, and checks that
 * the change goes in the expected direction only. Each case is then reviewed and planned again,
 * which must leave no conflict.
 */
import { expect, test } from 'vitest';
import { type Compared, hashesOf, planSettings, reviewedValues } from './settings-plan.ts';

const named = (displayName?: string): Compared =>
  displayName === undefined ? {} : { mailboxes: { home: { displayName } } };
/**
 * With nothing agreed elsewhere, a value changed on both sides can't be settled by itself and
 * becomes a conflict.
 */
const terms = { travels: () => true, agreedElsewhere: {} };

/**
 * The base holds the local and then the remote name. A missing second one means that the copy
 * never had the value.
 */
type Case = { here?: string; there?: string; base?: [string?, string?]; keeps?: boolean; does: string };

test.each<Case>([
  { here: 'Дом', there: 'Дом', does: 'nothing' },
  { here: 'Дом', there: 'Дача', does: 'conflicts' },
  { here: 'Дом', does: 'push' },
  { there: 'Дом', does: 'pull' },
  { here: 'Дача', there: 'Дом', base: ['Дом', 'Дом'], does: 'push' },
  { here: 'Дом', there: 'Дача', base: ['Дом', 'Дом'], does: 'pull' },
  { here: 'Дом', there: 'Дача', base: ['Дом', 'Дача'], does: 'nothing' },
  { here: 'Дом', base: ['Дом', 'Дом'], does: 'pull' },
  { there: 'Дом', base: ['Дом', 'Дом'], does: 'push' },
  { here: 'Дом', base: ['Дом'], does: 'push' },
  { here: 'Дом', base: ['Дом'], keeps: true, does: 'nothing' },
  { here: 'Дача', base: ['Дом'], keeps: true, does: 'push' },
])('"$here" here and "$there" in the copy after $base: $does', ({ here, there, base, keeps, does }) => {
  const [own, copy] = [named(here), named(there)];
  const known = base && { local: hashesOf(named(base[0])), remote: hashesOf(named(base[1])) };
  const keepsUnchanged = keeps === true;
  const plan = planSettings(own, copy, known, { ...terms, keepsUnchanged });
  const done = Object.entries(plan).filter(([, sections]) => Object.keys(sections).length > 0);
  expect(done.map(([kind]) => kind).join() || 'nothing').toBe(does);
  // A deleted name travels as an empty section, which the default stands for.
  if (does === 'push') expect(plan.push).toEqual({ mailboxes: {}, ...own });
  if (does === 'pull') expect(plan.pull).toEqual({ mailboxes: {}, ...copy });

  // Reviewing records the hashes of both versions, so neither side counts as changed afterwards.
  const reviewed = planSettings(own, copy, reviewedValues(known, own, copy, terms), terms);
  expect(reviewed.conflicts).toEqual([]);
});
