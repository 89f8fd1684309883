import { type ComponentType, useEffect, useState } from 'react';

/**
 * A part of the screen whose files are read when it is first shown. Where that failed, the next showing tries again.
 * React's own way would keep the part back for 300 ms after its files are there.
 */
export function onDemand<Props extends object>(
  load: () => Promise<{ default: ComponentType<Props> }>,
): ComponentType<Props> {
  let known: ComponentType<Props> | undefined;
  // biome-ignore lint/correctness/noComponentHookFactories: made once for each part, outside of all components
  return function OnDemand(props) {
    const [Part, setPart] = useState(() => known);
    const [failure, setFailure] = useState<{ cause: unknown }>();
    useEffect(() => {
      if (Part) return;
      load().then(
        ({ default: part }) => {
          known = part;
          setPart(() => part);
        },
        (cause: unknown) => setFailure({ cause }),
      );
    }, [Part]);
    if (failure) throw failure.cause;
    return Part && <Part {...props} />;
  };
}
