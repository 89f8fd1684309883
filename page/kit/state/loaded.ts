import { useEffect, useEffectEvent, useState } from 'react';
import { createQuestions } from './newest-answer.ts';

/** Data that a screen requests when it opens. Outdated answers are ignored. */
export type Loaded<Value> = {
  /** Kept while it is being reloaded. */
  value: Value | undefined;
  failure: unknown;
  set: (value: Value) => void;
  reload: () => Promise<void>;
};

export function useLoaded<Value>(load: () => Promise<Value>): Loaded<Value> {
  const [value, setValue] = useState<Value>();
  const [failure, setFailure] = useState<unknown>();
  const [questions] = useState(createQuestions);

  async function reload() {
    const isNewest = questions.ask();
    setFailure(undefined);
    try {
      const answer = await load();
      if (isNewest()) setValue(answer);
    } catch (error) {
      if (isNewest()) setFailure(error);
    }
  }
  const loadFirst = useEffectEvent(reload);
  useEffect(() => {
    void loadFirst();
    return questions.outdate;
  }, [questions]);

  function set(newer: Value) {
    questions.outdate();
    setFailure(undefined);
    setValue(newer);
  }

  return { value, failure, set, reload };
}
