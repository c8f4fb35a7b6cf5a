import { Component, type ReactNode } from "react";
import { logger } from "#shared/logger/logger.ts";

interface ErrorBoundaryProps {
  /** Ends what has broken down as cancelled. */
  onError: () => void;
  /** What has broken down can't tell any more that it has gone. */
  onDialogClosed?: () => void;
  children: ReactNode;
}

/** Keeps a dialog that fails while it is drawn from taking the window down. It leaves nothing in its place. */
export class ErrorBoundary extends Component<ErrorBoundaryProps, { hasFailed: boolean }> {
  override state = { hasFailed: false };

  static getDerivedStateFromError() {
    return { hasFailed: true };
  }

  override componentDidCatch(error: unknown): void {
    logger.exception("A dialog has failed", error);
    this.props.onError();
    this.props.onDialogClosed?.();
  }

  override render(): ReactNode {
    return !this.state.hasFailed && this.props.children;
  }
}
