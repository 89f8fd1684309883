/*
 * Runs the operation that the page names and wraps its outcome in a result object. The sender is
 * checked first, then the name, then the input size, and only then does the operation start. An
 * oversized input and a failed operation both end in the same catch block, while an unknown name
 * throws before it.
 */
import type { BridgeResult } from '../../shared/bridge/operation.ts';
import type { OperationTable } from '../../shared/bridge/operations.ts';
import { errorCode, UserError } from '../../shared/user-error.ts';
import { mailError } from '../kit/mail-error.ts';
import { followTimeZone } from '../kit/system/system-time-zone.ts';
import type { PageCall, PageFrame } from '../shell/desktop-shell.ts';
import { reachesPage } from './error-codes.ts';

const MAX_BRIDGE_INPUT_BYTES = 1_000_000;

type Dependencies = {
  operations: OperationTable;
  /** The main frame of the program's own page; undefined after its window has closed. */
  ownPage: () => PageFrame | undefined;
};

/** Answers calls from the page. A failed operation is also an answer; only an unknown operation name rejects. */
export function createCallAnswerer({ operations, ownPage }: Dependencies) {
  // A map finds only the table's own entries, so a name such as "constructor" isn't matched
  // through the object's prototype.
  const served = new Map(Object.entries(operations));

  return async function answerCall({ caller, name, input }: PageCall): Promise<BridgeResult> {
    if (!isOwnPage(caller, ownPage())) {
      return { ok: false, error: 'Запрос из недоверенного окна отклонён.' };
    }
    const operation = served.get(name) as ((input: unknown) => Promise<unknown>) | undefined;
    if (!operation) throw new Error(`The operation "${name}" is not served`);
    followTimeZone();
    try {
      checkSize(input);
      // The `await` keeps a rejection inside this `try`; returning the bare promise in the result
      // would bypass the catch block.
      return { ok: true, value: await operation(input) };
    } catch (error) {
      const code = errorCode(error);
      return {
        ok: false,
        error: mailError(error),
        ...(reachesPage(code) && { code }),
      };
    }
  };
}

/**
 * An undefined address is excluded explicitly, because two undefined addresses would compare as
 * equal.
 */
function isOwnPage(caller: PageFrame, own: PageFrame | undefined): boolean {
  return (
    own !== undefined &&
    caller.isTopFrame &&
    caller.page === own.page &&
    caller.address !== undefined &&
    caller.address === own.address
  );
}

function checkSize(input: unknown): void {
  // `JSON.stringify(undefined)` gives undefined, on which `Buffer.byteLength` would throw.
  if (input === undefined) return;
  // Counts UTF-8 bytes, not characters: 600,000 Cyrillic letters take about 1,200,000 bytes and
  // are refused. Exactly 1,000,000 bytes still pass.
  if (Buffer.byteLength(JSON.stringify(input)) > MAX_BRIDGE_INPUT_BYTES) {
    throw new UserError('Запрос превышает допустимый размер.');
  }
}
