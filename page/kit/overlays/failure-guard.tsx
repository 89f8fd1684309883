import { Component, type ReactNode } from 'react';

type Props = {
  children: ReactNode;
  onFailure?: (failure: unknown) => void;
  /** The value that the content shows. When it changes, failed content is drawn again. */
  shown?: unknown;
  /** Shown in place of content that failed. `again` retries. */
  instead?: (again: () => void) => ReactNode;
};

/** Limits a rendering error to this content. Without it React would remove the whole page. */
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
