/*
 * Loads once on mount and again on `reload`. Each request gets a check from `trackNewestRequest`,
 * and an answer or error is stored only while that check holds, so a slow early request can't
 * replace a later one.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import { trackNewestRequest } from './newest-request.ts';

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
  const [requests] = useState(trackNewestRequest);

  async function reload() {
    const isNewest = requests.begin();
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
    // Answers that arrive after unmounting are dropped.
    return requests.outdate;
  }, [requests]);

  function set(newer: Value) {
    // Must outdate a running request, or its older answer would overwrite `newer`.
    requests.outdate();
    setFailure(undefined);
    setValue(newer);
  }

  return { value, failure, set, reload };
}
