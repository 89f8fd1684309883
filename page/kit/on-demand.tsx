import { type ComponentType, lazy, Suspense, useState } from 'react';

/** A part of the screen whose files are read when it is first shown. Where that failed, the next showing tries again. */
export function onDemand<Props extends object>(
  load: () => Promise<{ default: ComponentType<Props> }>,
): ComponentType<Props> {
  const prepare = (): ComponentType<Props> =>
    lazy(() =>
      load().catch((failure: unknown) => {
        latest = prepare();
        throw failure;
      }),
    );
  let latest = prepare();
  // biome-ignore lint/correctness/noComponentHookFactories: made once for each part, outside of all components
  return function OnDemand(props) {
    const [Part] = useState(() => latest);
    return (
      <Suspense fallback={null}>
        <Part {...props} />
      </Suspense>
    );
  };
}
