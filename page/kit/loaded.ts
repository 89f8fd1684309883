import { useEffect, useEffectEvent, useRef, useState } from 'react';

/** What a screen asks for once when it opens. An answer that something newer has overtaken is dropped. */
export type Loaded<Value> = {
  /** Stays while it is loaded anew. */
  value: Value | undefined;
  failure: unknown;
  set: (value: Value) => void;
  reload: () => Promise<void>;
};

export function useLoaded<Value>(load: () => Promise<Value>): Loaded<Value> {
  const [value, setValue] = useState<Value>();
  const [failure, setFailure] = useState<unknown>();
  const turn = useRef(0);

  async function reload() {
    turn.current += 1;
    const own = turn.current;
    setFailure(undefined);
    try {
      const answer = await load();
      if (own === turn.current) setValue(answer);
    } catch (error) {
      if (own === turn.current) setFailure(error);
    }
  }
  const loadFirst = useEffectEvent(reload);
  useEffect(() => {
    void loadFirst();
    return () => {
      turn.current += 1;
    };
  }, []);

  function set(newer: Value) {
    turn.current += 1;
    setFailure(undefined);
    setValue(newer);
  }

  return { value, failure, set, reload };
}
