import { Component, type ComponentType, lazy, type ReactNode, Suspense, useState } from 'react';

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

type Props = { children: ReactNode; onFailure: () => void };

/** Takes only its own content off the screen when that can't be shown. Without it the whole window would go blank. */
export class FailureGuard extends Component<Props, { failed: boolean }> {
  override state = { failed: false };

  static getDerivedStateFromError = () => ({ failed: true });

  override componentDidCatch(): void {
    this.props.onFailure();
  }

  override render(): ReactNode {
    return !this.state.failed && this.props.children;
  }
}
