import { type KeyboardEvent, type ReactNode, useEffect, useEffectEvent, useRef, useState } from "react";
import { useSelector } from "react-redux";
import type { Connection } from "#shared/connecting/connection.ts";
import { COMPACT_FLOW_WIDTH } from "#shared/connecting/constants.ts";
import { getHostKeyloomMode } from "#shared/connecting/keyloom-contexts.ts";
import type { Host } from "#shared/records/host.ts";
import { isIdentityEditable } from "#shared/records/identity-editable.ts";
import { type KeyloomConnectionContext, resolveKeyloomContext } from "#shared/records/keyloom-context.ts";
import { getAllowedConfigName } from "#shared/records/protocols.ts";
import { hasOpenedDialogsSelector } from "#shared/state/dialogs.ts";
import { hostByIdSelector } from "#shared/state/entity-selectors.ts";
import { keyloomUsernameSelector } from "#shared/state/keyloom.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { canEditVaultDataSelector } from "#shared/state/vaults.ts";
import { windowClipboard } from "../base/desktop/clipboard.ts";
import { useViewState } from "../base/events/view-state.ts";
import { useSelectorWithWindowId } from "../base/window/use-selector-with-window-id.ts";
import { defineStyles } from "../kit/define-styles.ts";
import { useSize } from "../kit/hooks/use-size.ts";
import { ignoreHeldEnter } from "../kit/ignore-held-enter.ts";
import { inDark } from "../kit/shared-rules.ts";
import { whenTargetIsSelf } from "../kit/when-target-is-self.ts";
import { InsideEntityProvider } from "../kit/window-parts/inside-entity.tsx";
import { interruptedKeys, noteLostKey } from "../terminal/interrupted-typing.ts";
import { holdsKeyboard } from "../terminal/keyboard-holder.ts";
import { CompactFlowProvider, inLowWindow } from "./compact.ts";
import type { ConnectionAttempt, StartOverOptions } from "./connection-attempt.ts";
import { ConnectionFailedPanel } from "./connection-failed-panel.tsx";
import { ConnectionFlowHeader } from "./connection-flow-header.tsx";
import { FlowFrameContext, useFlowKeys } from "./controls/use-flow-keys.ts";
import { flowForms } from "./flow-forms.ts";
import { ActionBar, CloseButton } from "./pages/page-layout.tsx";
import { QuestionPage } from "./questions.tsx";
import { StepProgressBar } from "./step-progress-bar.tsx";
import { type HostEditingPlace, useHostEditing } from "./use-host-editing.tsx";
import { useNewKeyForm } from "./use-new-key-form.tsx";

const useStyles = defineStyles()({
  cover: {
    position: "absolute",
    inset: 0,
    zIndex: 1,
    display: "flex",
    background: "var(--cf-main-background)",
    // The delay lets a connection that asks nothing finish before the flow becomes visible.
    animation: "kit-fade-in 150ms 100ms both",
  },
  frame: {
    "--cf-step-disabled": "var(--light-grey-3)",
    display: "flex",
    flex: 1,
    flexDirection: "column",
    alignItems: "center",
    minWidth: 0,
    minHeight: 0,
    padding: "min(9vh, 80px) 20px 20px",
    overflowY: "auto",
    outline: "none",
    [inLowWindow]: { padding: "10px 20px" },
    [inDark]: { "--cf-step-disabled": "var(--dark-grey-5)" },
  },
  column: {
    display: "flex",
    flexDirection: "column",
    gap: 20,
    width: "100%",
    maxWidth: 500,
    minHeight: 0,
    [inLowWindow]: { gap: 12 },
  },
  steps: { display: "flex", flexDirection: "column", gap: 12, minHeight: 0 },
  hidden: { display: "none" },
});

export interface FlowPanelProps {
  attempt: ConnectionAttempt;
  isTabActive: boolean;
  /** The terminal under the panel has the keyboard, and holds what is typed. */
  leavesKeyboard?: boolean;
  onClose: () => void;
  /** Where the user corrects the host after a failure. */
  hostEditing?: HostEditingPlace;
  /** They can also correct it while the connection is still being made. */
  isHostAlwaysEditable?: boolean;
  /** The icon of the last step, if that is no terminal. */
  finishStepIcon?: string;
  /** Drawn over the flow, and under the panels that it opens. */
  children?: ReactNode;
}

/** Covers what is being connected: shows how far the connection has come, and asks the user what it needs. */
export function FlowPanel({
  attempt,
  isTabActive,
  leavesKeyboard = false,
  onClose,
  hostEditing = "beside the flow",
  isHostAlwaysEditable = false,
  finishStepIcon,
  children,
}: FlowPanelProps) {
  const { classes, cx } = useStyles();
  const { connection, flow, logs, hops, isShowLogs, surprisedAt } = useViewState(attempt.state);
  const { activeConnection } = attempt;
  const { question, isConnected } = flow;
  const { sizeObserverRef, contentWidth } = useSize();
  const [isForcedError, setForcedError] = useState(false);
  const isFailed = flow.isConnectionError || isForcedError;
  const isPanelShown = isShowLogs || isFailed;
  const hasHost = connection.protocol !== "serial" && connection.protocol !== "local";
  const canSaveToHost = useCanSaveTo(activeConnection) && hostEditing !== "nowhere";
  const isDialogOpen = useSelectorWithWindowId(hasOpenedDialogsSelector);

  const { startOver, editHost, ...editing } = useHostEditing({
    host: connection.host,
    isConnectionError: flow.isConnectionError,
    place: hostEditing,
    onStartOver(options) {
      setForcedError(false);
      void attempt.startOver(options);
    },
  });
  const newKeyForm = useNewKeyForm(activeConnection.host);
  const keyloomContext = resolveKeyloomContext(connection.perHostKeyloomContexts, connection.host);
  const integrate = useIntegration(connection.host, keyloomContext);
  const tryOtherPasskeys = (choice: Partial<KeyloomConnectionContext>, options?: StartOverOptions) => {
    attempt.updateKeyloomContext(choice);
    startOver({ shouldPreserveKeyloomContext: true, ...options });
  };

  const closeForm = newKeyForm.cancel ?? (editing.isOpened ? editing.close : undefined);
  const isPageShown = question !== null && !flow.isCurrentStepActive;
  const steps = finishStepIcon
    ? flow.steps.with(-1, { ...flow.steps.at(-1)!, name: finishStepIcon })
    : flow.steps;
  return (
    <div {...(!(isConnected || leavesKeyboard) && holdsKeyboard)} className={classes.cover}>
      <CompactFlowProvider value={contentWidth > 0 && contentWidth < COMPACT_FLOW_WIDTH}>
        <InsideEntityProvider value={connection.host}>
          <FlowFrame
            isTabActive={isTabActive}
            leavesKeyboard={leavesKeyboard}
            stepKey={isPanelShown ? "log" : (question?.id ?? "")}
            isWaiting={!isPageShown && !isPanelShown}
            surprisedAt={surprisedAt}
            onEscape={isConnected || isDialogOpen ? undefined : (closeForm ?? onClose)}
            onBackgroundClick={editing.close}
          >
            <div ref={sizeObserverRef} className={classes.column}>
              <ConnectionFlowHeader
                connection={activeConnection}
                // A question from before the first hop is about the host itself.
                hostChainCount={isPageShown && hops.length === 0 ? 0 : connection.host.getHostChainCount()}
                currentChainIndex={hops.length}
                isLogsSwitchVisible={connection.protocol !== "serial" && logs.length > 0}
                isShowLogs={isShowLogs}
                isConnectionError={isFailed}
                onToggleShowLogs={attempt.toggleLogs}
                onCopyLogs={() => void windowClipboard.writeText(logs.join("\n"))}
              />
              <StepProgressBar
                steps={steps}
                isError={isFailed}
                isWarning={flow.isConnectionWarning}
                isSuccess={isConnected || flow.isConnectedCurrentHostOfChain}
                isTabActive={isTabActive}
              />
              {isPageShown && (
                <div key={question.id} className={cx(classes.steps, isPanelShown && classes.hidden)}>
                  <QuestionPage
                    question={question}
                    common={{
                      isTabActive: isTabActive && !isPanelShown,
                      connection: activeConnection,
                      saves: attempt.saves,
                      setConnection: attempt.setConnection,
                      onSubmit: (given) => void attempt.connect(given),
                      onClose,
                      isSaveToggleDisabled: !canSaveToHost,
                      isConnectionError: flow.isConnectionError,
                      onCreateNewKey: newKeyForm.createKey,
                      onEditHost: editHost,
                      onIntegrate: integrate,
                      onTryOtherPasskeys: tryOtherPasskeys,
                      keyloomContext,
                      onSkipToError: () => setForcedError(true),
                    }}
                  />
                </div>
              )}
              {!isPageShown && !isPanelShown && !isConnected && (
                <ActionBar left={<CloseButton onClose={onClose} />} />
              )}
              {isPanelShown && (
                <ConnectionFailedPanel
                  isTabActive={isTabActive}
                  isConnectionError={isFailed}
                  connectionLogs={logs}
                  onClose={onClose}
                  onStartOver={() => startOver()}
                  onEditHost={(isFailed && hasHost) || isHostAlwaysEditable ? editHost : undefined}
                  onIntegrateKeyloom={integrate}
                />
              )}
            </div>
          </FlowFrame>
          {children}
          {editing.panel}
          {newKeyForm.panel}
        </InsideEntityProvider>
      </CompactFlowProvider>
    </div>
  );
}

/** Whether credentials can be saved for this host. Those of their own, a viewer can add to the settings that it has. */
const useCanSaveTo = ({ host, protocol }: Connection): boolean =>
  useSelector((state: RootState) => {
    const stored = hostByIdSelector(state, host.local_id);
    if (!stored || canEditVaultDataSelector(state, stored)) return stored !== undefined;
    const name = getAllowedConfigName(protocol);
    return name !== null && stored[name] !== null && isIdentityEditable(stored, true);
  });

/** Opens the site on which the user sets their identity up, if the host needs one that they lack. */
function useIntegration(host: Host, { keyloomMode }: KeyloomConnectionContext): (() => void) | undefined {
  const username = useSelector(keyloomUsernameSelector);
  const { openKeyloomProfile } = flowForms;
  const isMissing = getHostKeyloomMode(host) !== null && keyloomMode === "default";
  return isMissing && openKeyloomProfile ? () => openKeyloomProfile(username) : undefined;
}

interface FlowFrameProps {
  isTabActive: boolean;
  leavesKeyboard: boolean;
  /** Changes with what is shown. */
  stepKey: string;
  /** Nothing is shown that could take a key. */
  isWaiting: boolean;
  /** When what is shown came up without the user's doing. */
  surprisedAt: number | undefined;
  onEscape?: () => void;
  onBackgroundClick: () => void;
  children: ReactNode;
}

/** Holds the keyboard focus while it is shown, so that typing does not reach the terminal underneath. */
function FlowFrame({
  isTabActive,
  leavesKeyboard,
  stepKey,
  isWaiting,
  surprisedAt,
  onEscape,
  onBackgroundClick,
  children,
}: FlowFrameProps) {
  const { classes } = useStyles();
  const frame = useRef<HTMLElement>(null);
  useEffect(() => {
    const { current } = frame;
    if (!isTabActive || leavesKeyboard || !current) return;
    const fields = [...current.querySelectorAll<HTMLElement>("input:enabled")];
    const field = fields.find((each) => each.checkVisibility());
    const isInUse = current.matches(":focus-within:not(:focus)");
    // A page that was rendered while its tab was hidden, or behind the log, could not take the focus itself.
    if (!isInUse || (field && !current.querySelector("input:focus"))) (field ?? current).focus();
    // What the user was typing elsewhere must not answer the question. An open dialog keeps the focus.
    if (surprisedAt !== undefined && current.contains(document.activeElement)) {
      interruptedKeys.begin(surprisedAt);
    }
  }, [isTabActive, leavesKeyboard, stepKey]);
  useFlowKeys(isTabActive, ({ key }) => key === "Escape" && onEscape?.(), frame);
  const escape = useEffectEvent(() => onEscape?.());
  useEffect(() => {
    if (!isTabActive || !leavesKeyboard) return;
    // For the terminal that has the keyboard, these two would be keys like any other.
    const takeKey = (event: globalThis.KeyboardEvent) => {
      const isForFlow = event.key === "Escape" || event.key === "Tab";
      if (!isForFlow || !(event.target as Element).matches(".xterm-helper-textarea")) return;
      event.stopPropagation();
      if (event.key === "Tab") frame.current?.focus();
      else escape();
    };
    addEventListener("keydown", takeKey, { capture: true });
    return () => removeEventListener("keydown", takeKey, { capture: true });
  }, [isTabActive, leavesKeyboard]);
  // A line that is begun too early must not end in the next question, nor in the shell.
  const noteText = ({ nativeEvent, target, key }: KeyboardEvent) => {
    if (isWaiting && target === frame.current && key.length === 1) noteLostKey(nativeEvent);
  };
  return (
    <section
      ref={frame}
      tabIndex={-1}
      aria-label="Connection"
      className={classes.frame}
      onKeyDownCapture={ignoreHeldEnter}
      onKeyDown={noteText}
      onMouseDown={(event) => leavesKeyboard && event.preventDefault()}
      onPointerDown={whenTargetIsSelf(onBackgroundClick)}
    >
      <FlowFrameContext value={frame}>{children}</FlowFrameContext>
    </section>
  );
}
