/*
 * Runs SQL written as template literals: the values become bound parameters, never part of the SQL
 * text. The four methods share one set of prepared statements per database.
 */
import type { DatabaseSync, SQLInputValue, StatementSync } from 'node:sqlite';

export type Statements = ReturnType<typeof createStatements>;

/** Prepares each statement once. Node's own cache keeps the closed file open, so Windows can't delete it. */
export function createStatements(database: DatabaseSync) {
  const known = new Map<TemplateStringsArray, StatementSync>();
  function prepared(parts: TemplateStringsArray): StatementSync {
    // A template literal passes the same `parts` array each time it runs, so the array identifies
    // its place in the code.
    const statement = known.get(parts) ?? database.prepare(parts.join('?'));
    known.set(parts, statement);
    return statement;
  }
  return {
    get: (parts: TemplateStringsArray, ...values: SQLInputValue[]) => prepared(parts).get(...values),
    all: (parts: TemplateStringsArray, ...values: SQLInputValue[]) => prepared(parts).all(...values),
    run: (parts: TemplateStringsArray, ...values: SQLInputValue[]) => prepared(parts).run(...values),
    iterate: (parts: TemplateStringsArray, ...values: SQLInputValue[]) => prepared(parts).iterate(...values),
  };
}
