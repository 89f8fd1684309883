import { Component, type ReactNode } from 'react';

type Props = {
  children: ReactNode;
  onFailure?: (failure: unknown) => void;
  /** What the content shows. It is tried again once that has changed. */
  shown?: unknown;
  /** In place of what can't be shown; `again` tries once more. */
  instead?: (again: () => void) => ReactNode;
};

/** Takes only its own content off the screen when that can't be shown. Without it the whole window would go blank. */
export class FailureGuard extends Component<Props, { failed: boolean }> {
  override state = { failed: false };

  static getDerivedStateFromError = () => ({ failed: true });

  override componentDidCatch(failure: unknown): void {
    this.props.onFailure?.(failure);
  }

  override componentDidUpdate(before: Props): void {
    if (this.state.failed && before.shown !== this.props.shown) this.setState({ failed: false });
  }

  override render(): ReactNode {
    const { children, instead } = this.props;
    if (!this.state.failed) return children;
    return instead?.(() => this.setState({ failed: false }));
  }
}
