/** One call from the page to the main process: a name in a table, its one input value and its result. */
export type Operation<Input, Result> = {
  readonly input: (value: Input) => void;
  readonly result: () => Result;
};

/** Declares an operation. At run time only its name exists; the rest is types. */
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

/** The functions for a table of operations, which the main process implements and the page calls. */
export type Served<Table> = { [Name in keyof Table]: CallOf<Table[Name]> };

/** The result of every bridge call. */
export type BridgeResult<Value = unknown> =
  { ok: true; value?: Value } | { ok: false; error: string; code?: string };
