import { errorCode, UserError } from '../../../shared/user-error.ts';

/** The functions that one side of a port offers. Inputs and answers are copied. */
type Calls<Table> = { [Name in keyof Table]: (input: never) => Promise<unknown> };
type Ask<Table extends Calls<Table>> = <Name extends keyof Table>(
  name: Name,
  input: Parameters<Table[Name]>[0],
) => ReturnType<Table[Name]>;
type Message = {
  id: number;
  name?: string;
  value?: unknown;
  /** Errors would lose their name and code when sent as they are. */
  failure?: { name: string; message: string; code?: string | undefined };
};

/** Serves calls of the other side with `own`, and returns a function for calling it. */
export function connectCalls<Remote extends Calls<Remote>, Own extends Calls<Own>>(
  port: MessagePort,
  own: Own,
): Ask<Remote> {
  const waiting = new Map<number, PromiseWithResolvers<unknown>>();
  let last = 0;

  async function answer({ id, name, value }: Message) {
    try {
      port.postMessage({ id, value: await own[name as keyof Own](value as never) });
    } catch (error) {
      const { name, message } = error instanceof Error ? error : new Error(String(error));
      port.postMessage({ id, failure: { name, message, code: errorCode(error) } });
    }
  }

  port.onmessage = ({ data }: MessageEvent<Message>) => {
    if (data.name !== undefined) return void answer(data);
    const { id, value, failure } = data;
    const call = waiting.get(id);
    waiting.delete(id);
    if (failure?.code) call?.reject(new UserError(failure.message, { code: failure.code }));
    else if (failure) call?.reject(Object.assign(new Error(failure.message), { name: failure.name }));
    else call?.resolve(value);
  };

  return ((name, value) => {
    last += 1;
    const call = Promise.withResolvers<unknown>();
    waiting.set(last, call);
    port.postMessage({ id: last, name, value });
    return call.promise;
  }) as Ask<Remote>;
}
