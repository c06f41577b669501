import { Component, type ReactNode } from 'react';
import { StateLine } from './state-line';

interface Props {
  /** What cannot be shown, as the start of a sentence: "This message". */
  what: string;
  /** When it changes, the children are tried again. */
  resetKey?: unknown;
  /** The boundary stands for a whole panel. */
  fill?: boolean;
  /** Draws something around the line that tells of the failure. */
  around?(failure: ReactNode): ReactNode;
  children: ReactNode;
}

interface State {
  failed: boolean;
  resetKey?: unknown;
}

/** Keeps one row, card or panel that throws from blanking the window. React logs the error. */
export class ErrorBoundary extends Component<Props, State> {
  override state: State = { failed: false };

  static getDerivedStateFromError(): Partial<State> {
    return { failed: true };
  }

  static getDerivedStateFromProps({ resetKey }: Props, state: State): State | null {
    return Object.is(resetKey, state.resetKey) ? null : { failed: false, resetKey };
  }

  override render() {
    const { what, fill, around, children } = this.props;
    if (!this.state.failed) return children;
    const failure = (
      <StateLine state="error" fill={fill} onRetry={() => this.setState({ failed: false })}>
        {what} cannot be shown.
      </StateLine>
    );
    return around ? around(failure) : failure;
  }
}
