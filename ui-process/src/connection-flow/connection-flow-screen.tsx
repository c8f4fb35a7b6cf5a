/*
 * Shows one connection attempt in an animated frame and takes it off the screen after success. The
 * attempt's state is mapped to the props of the panel, and what the user does there goes back to
 * the attempt or to the caller's callbacks. The one piece of local state records that the exit
 * animation has ended, after which nothing is rendered until the flow stops being connected.
 */
import { type Ref, useState } from "react";
import { defaultFinishStep } from "#shared/connecting/connection-flow-steps.ts";
import { updateHostKeyloomContext } from "#shared/connecting/keyloom-contexts.ts";
import { hasOpenedDialogsSelector } from "#shared/state/dialogs.ts";
import { useSelectorWithWindowId } from "../base/window/use-selector-with-window-id.ts";
import { AnimatedConnectionFlow } from "./animated-connection-flow.tsx";
import type { AttemptState, ConnectionAttempt, StartOverOptions } from "./connection-attempt.ts";
import { FlowPanel } from "./flow-panel.tsx";

interface ConnectionFlowScreenProps {
  /**
   * The active connection and current step are read from this object during render, so it must be
   * the attempt that the state belongs to.
   */
  attempt: ConnectionAttempt;
  state: AttemptState;
  isTabActive: boolean;
  /** Connects with what a page has filled in. */
  onTryToConnect: (connection: AttemptState["connection"]) => void;
  onStartOver: (options?: StartOverOptions) => void;
  onClose: () => void;
  /** For work that continues in this same view after connecting. */
  shouldStayAfterConnect?: boolean;
  finishStepIcon?: string;
  /**
   * This and the next three props reach the panel unchanged through the rest props.
   */
  disableHostEditing?: boolean;
  isForceEditingOnHostsScreen?: boolean;
  onEditSftpHost?: () => void;
  autoFocusRef?: Ref<HTMLElement>;
  /**
   * Goes to the animated frame, while contentClassName goes to the panel inside it.
   */
  className?: string;
  contentClassName?: string;
}

/** The screen that follows one connection outside a workspace. */
export function ConnectionFlowScreen({
  attempt,
  state,
  isTabActive,
  onTryToConnect,
  onStartOver,
  onClose,
  shouldStayAfterConnect,
  finishStepIcon,
  className,
  contentClassName,
  ...panelProps
}: ConnectionFlowScreenProps) {
  const { connection, flow, logs, hops, isShowLogs } = state;
  const isLeaving = flow.isConnected && !shouldStayAfterConnect;
  const [hasLeft, setLeft] = useState(false);
  // Resets during render when the flow is no longer leaving. Without it, the next success would
  // find the old true value and vanish without its animation.
  if (hasLeft && !isLeaving) setLeft(false);
  // Must stay above the early return, because React needs the same hooks in the same order on each
  // render.
  const isDialogOpen = useSelectorWithWindowId(hasOpenedDialogsSelector);
  // A tab that is not on screen skips the exit animation.
  if (isLeaving && (hasLeft || !isTabActive)) return null;

  // Only the last step gets the icon, on a copy, so the steps in the state stay as they are. Of
  // three steps the first two are kept and the third is replaced; an empty list becomes a single
  // default finish step.
  const steps = finishStepIcon
    ? [...flow.steps.slice(0, -1), { ...(flow.steps.at(-1) ?? defaultFinishStep), icon: finishStepIcon }]
    : flow.steps;
  return (
    <AnimatedConnectionFlow isSuccess={isLeaving} onLeft={() => setLeft(true)} className={className}>
      <FlowPanel
        {...panelProps}
        className={contentClassName}
        connection={connection}
        activeConnection={attempt.activeConnection}
        flow={{ ...flow, steps }}
        currentStep={attempt.currentStep}
        logs={logs}
        hostChainCount={connection.host.getHostChainCount()}
        currentChainIndex={hops.length}
        isLogsSwitchVisible={connection.protocol !== "serial" && logs.length > 0}
        isShowLogs={isShowLogs}
        onToggleShowLogs={attempt.toggleLogs}
        isTabActive={isTabActive}
        setConnection={attempt.setConnectionFromPage}
        updateKeyloomContext={(changes) => {
          // The host comes from the active connection, but the contexts are read from and written
          // to the connection in the state.
          const { host } = attempt.activeConnection;
          const perHostKeyloomContexts = updateHostKeyloomContext(
            connection.perHostKeyloomContexts,
            host,
            changes,
          );
          attempt.setConnection(connection.clone({ perHostKeyloomContexts }), { shouldNotifyUpdate: false });
        }}
        onTryToConnect={onTryToConnect}
        onStartOver={onStartOver}
        onClose={onClose}
        onEscape={isLeaving || isDialogOpen ? undefined : onClose}
      />
    </AnimatedConnectionFlow>
  );
}
