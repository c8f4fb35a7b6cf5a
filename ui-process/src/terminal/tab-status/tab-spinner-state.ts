import type { ConnectionProcess } from "#shared/state/terminal-record.ts";

export interface SpinnerInputs {
  connectionProcess: ConnectionProcess;
  /** Of a shared session that the tab shows. */
  multiplayConnectionProcess?: string;
  /** The tab is being dragged and is drawn under the pointer. */
  isDetached?: boolean;
  disableAnimation?: boolean;
  showSpinner: boolean;
  isSelected: boolean;
}

/** Whether tabs show spinners at all: users can ask their system for reduced motion. */
export const showTerminalSpinnersSelector = (): boolean =>
  !matchMedia("(prefers-reduced-motion: reduce)").matches;

/** The state of the spinner around a tab's icon, from the tab's current and previous state. */
export function getTabSpinnerState(
  previous: SpinnerInputs | undefined,
  current: SpinnerInputs,
): "pending" | "error" | "auto" | undefined {
  if (current.multiplayConnectionProcess === "connecting") return "pending";
  if (current.isDetached || current.disableAnimation) return undefined;
  if (previous && previous.showSpinner !== current.showSpinner) {
    return current.showSpinner ? "auto" : undefined;
  }
  const { connectionProcess } = current;
  const hasConnected = previous?.connectionProcess === "connecting" && connectionProcess === "succeeded";
  if (hasConnected && !current.isSelected) return "auto";
  if (connectionProcess === "connecting") return "pending";
  return connectionProcess === "blocked" ? "error" : undefined;
}
