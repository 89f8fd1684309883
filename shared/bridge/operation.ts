/** One call from the page to the main process: a name in a table, its one input value and its result. */
export type Operation<Input, Result> = {
  readonly input: (value: Input) => void;
  readonly result: () => Result;
};

/** Declares an operation. Only its types are used; nothing of it exists at run time but its name. */
export function operation<Input, Result>(): Operation<Input, Result> {
  return declared as Operation<Input, Result>;
}

const declared: unknown = Object.freeze({});

type CallOf<Entry> =
  Entry extends Operation<infer Input, infer Result>
    ? [Input] extends [void]
      ? () => Promise<Result>
      : (input: Input) => Promise<Result>
    : never;

/** What the main process must serve, and the page may call, for a table of operations. */
export type Served<Table> = { [Name in keyof Table]: CallOf<Table[Name]> };

/** The answer of every bridge call. */
export type BridgeResult<Value = unknown> =
  { ok: true; value?: Value } | { ok: false; error: string; code?: string };
