import { type ComponentType, useEffect, useState } from 'react';

/**
 * Loads a component when it is first shown. After a failure, the next time tries again. `React.lazy` would delay it
 * by 300 ms after its files have arrived.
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
