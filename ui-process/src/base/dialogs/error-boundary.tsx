import { Component, type ReactNode } from "react";
import { logger } from "#shared/logger/logger.ts";

interface ErrorBoundaryProps {
  /** Ends the crashed dialog as cancelled. */
  onError: () => void;
  /** Called on behalf of the crashed dialog, which can no longer report that it has closed. */
  onDialogClosed?: () => void;
  children: ReactNode;
}

/** Keeps a dialog that fails to render from crashing the window. It renders nothing instead. */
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
