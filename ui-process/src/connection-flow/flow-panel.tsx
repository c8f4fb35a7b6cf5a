import { type KeyboardEvent, type ReactNode, type Ref, useEffect, useRef, useState } from "react";
import { useSelector } from "react-redux";
import type { Connection } from "#shared/connecting/connection.ts";
import type { CurrentStep, FlowRecord } from "#shared/connecting/connection-flow-steps.ts";
import { COMPACT_FLOW_WIDTH } from "#shared/connecting/constants.ts";
import { getHostKeyloomMode } from "#shared/connecting/keyloom-contexts.ts";
import type { Host } from "#shared/records/host.ts";
import { type KeyloomConnectionContext, resolveKeyloomContext } from "#shared/records/keyloom-context.ts";
import { hostByIdSelector } from "#shared/state/entity-selectors.ts";
import { keyloomUsernameSelector } from "#shared/state/keyloom.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { canEditVaultDataSelector } from "#shared/state/vaults.ts";
import { windowClipboard } from "../base/desktop/clipboard.ts";
import { defineStyles } from "../kit/define-styles.ts";
import { useSize } from "../kit/hooks/use-size.ts";
import { inDark } from "../kit/shared-rules.ts";
import { whenTargetIsSelf } from "../kit/when-target-is-self.ts";
import { InsideEntityProvider } from "../kit/window-parts/inside-entity.tsx";
import { CompactFlowProvider, inLowWindow } from "./compact.ts";
import type { StartOverOptions } from "./connection-attempt.ts";
import { ConnectionFailedPanel } from "./connection-failed-panel.tsx";
import type { SetConnectionOptions } from "./connection-flow-delegate.ts";
import { ConnectionFlowHeader } from "./connection-flow-header.tsx";
import { ConnectionPage, type PageActions } from "./connection-page.tsx";
import { FlowFrameContext, useFlowKeys } from "./controls/use-flow-keys.ts";
import { flowForms } from "./flow-forms.ts";
import { ActionBar, CloseButton } from "./pages/page-layout.tsx";
import { withUpdatedPasskeys } from "./pages/passkey-steps.tsx";
import { StepProgressBar } from "./step-progress-bar.tsx";
import { useHostEditing } from "./use-host-editing.tsx";
import { useNewKeyForm } from "./use-new-key-form.tsx";

const useStyles = defineStyles()({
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
  steps: { display: "flex", flexDirection: "column", minHeight: 0 },
  hidden: { display: "none" },
});

export interface FlowPanelProps {
  /** The connection that the user asked for. */
  connection: Connection;
  /** The connection being made now: the same one, or a hop on the way. */
  activeConnection: Connection;
  flow: FlowRecord;
  /** The step to answer, with its answers. */
  currentStep: CurrentStep | null;
  logs: readonly string[];
  hostChainCount: number;
  currentChainIndex: number;
  isLogsSwitchVisible: boolean;
  isShowLogs: boolean;
  onToggleShowLogs: () => void;
  isTabActive: boolean;
  setConnection: (connection: Connection, options?: SetConnectionOptions) => void;
  updateKeyloomContext: (changes: Partial<KeyloomConnectionContext>) => void;
  onTryToConnect: (connection: Connection) => void;
  onStartOver: (options?: StartOverOptions) => void;
  onClose: () => void;
  onEscape?: () => void;
  onEditSftpHost?: () => void;
  disableHostEditing?: boolean;
  /** "Edit host" leads to the Hosts screen instead of opening a panel here. */
  isForceEditingOnHostsScreen?: boolean;
  isCloseButtonVisibleWithoutStep?: boolean;
  autoFocusRef?: Ref<HTMLElement>;
  className?: string;
}

/** Shows how far a connection has come, and asks the user what it needs. */
export function FlowPanel(props: FlowPanelProps) {
  const { classes, cx } = useStyles();
  const { connection, activeConnection, flow, currentStep, logs, isTabActive, isShowLogs, onClose } = props;
  const { sizeObserverRef, contentWidth } = useSize();
  const [isForcedError, setForcedError] = useState(false);
  const isFailed = flow.isConnectionError || isForcedError;
  const isPanelShown = isShowLogs || isFailed;
  const isHostEditable = useIsHostEditable(activeConnection.host) && !props.disableHostEditing;

  const { startOver, editHost, ...editing } = useHostEditing({
    host: connection.host,
    isConnectionError: flow.isConnectionError,
    isForceEditingOnHostsScreen: props.isForceEditingOnHostsScreen,
    onStartOver(options) {
      setForcedError(false);
      props.onStartOver(options);
    },
  });
  const newKeyForm = useNewKeyForm(activeConnection.host);
  const { actions, integrate } = usePageActions(props, {
    startOver,
    showAsFailed: () => setForcedError(true),
    editHost,
  });

  const isStepShown =
    currentStep !== null && !flow.isCurrentStepActive && !flow.isConnectedCurrentHostOfChain;
  const isCloseButtonShown =
    (flow.isCurrentStepActive || props.isCloseButtonVisibleWithoutStep) && !isPanelShown && !flow.isConnected;
  return (
    <CompactFlowProvider value={contentWidth > 0 && contentWidth < COMPACT_FLOW_WIDTH}>
      <InsideEntityProvider value={connection.host}>
        <FlowFrame
          isTabActive={isTabActive}
          stepKey={isPanelShown ? "log" : stepKeyOf(currentStep)}
          className={props.className}
          onEscape={props.onEscape}
          onBackgroundClick={editing.close}
        >
          <div ref={sizeObserverRef} className={classes.column}>
            <ConnectionFlowHeader
              connection={activeConnection}
              hostChainCount={props.hostChainCount}
              currentChainIndex={props.currentChainIndex}
              isLogsSwitchVisible={props.isLogsSwitchVisible}
              isShowLogs={isShowLogs}
              isConnectionError={isFailed}
              onToggleShowLogs={props.onToggleShowLogs}
              onCopyLogs={() => void windowClipboard.writeText(logs.join("\n"))}
            />
            <StepProgressBar
              steps={flow.steps}
              isError={isFailed}
              isWarning={flow.isConnectionWarning}
              isSuccess={flow.isConnected || flow.isConnectedCurrentHostOfChain}
              isTabActive={isTabActive}
            />
            {isStepShown && (
              <div key={stepKeyOf(currentStep)} className={cx(classes.steps, isPanelShown && classes.hidden)}>
                <ConnectionPage
                  step={currentStep}
                  ownConnection={connection}
                  isConnected={flow.isConnected}
                  actions={actions}
                  common={{
                    isTabActive: isTabActive && !isPanelShown,
                    connection: activeConnection,
                    setConnection: props.setConnection,
                    onClose,
                    isSaveToggleDisabled: !isHostEditable,
                    isConnectionError: flow.isConnectionError,
                    autoFocusRef: props.autoFocusRef,
                    onCreateNewKey: newKeyForm.createKey,
                  }}
                />
              </div>
            )}
            {isCloseButtonShown && <ActionBar left={<CloseButton onClose={onClose} />} />}
            {isPanelShown && (
              <ConnectionFailedPanel
                isTabActive={isTabActive}
                isConnectionError={isFailed}
                isHostEditable={isHostEditable}
                connectionLogs={logs}
                onClose={onClose}
                onStartOver={() => startOver()}
                onToggleEditHost={editHost}
                onEditSftpHost={props.onEditSftpHost}
                shouldShowIntegrate={integrate !== undefined}
                onIntegrateKeyloom={integrate ?? (() => {})}
              />
            )}
          </div>
        </FlowFrame>
        {editing.panel}
        {newKeyForm.panel}
      </InsideEntityProvider>
    </CompactFlowProvider>
  );
}

/** Distinguishes a question from the same one asked again, so that the new one starts with empty fields. */
const stepKeyOf = (step: CurrentStep | null): string => (step ? (step.requestId ?? step.name) : "");

const useIsHostEditable = (host: Host): boolean =>
  useSelector((state: RootState) => {
    const stored = hostByIdSelector(state, host.local_id);
    return stored !== undefined && canEditVaultDataSelector(state, stored);
  });

interface FlowFrameProps {
  isTabActive: boolean;
  /** Changes with what is shown. */
  stepKey: string;
  className?: string;
  onEscape?: () => void;
  onBackgroundClick: () => void;
  children: ReactNode;
}

/** Holds the keyboard focus while it is shown, so that typing does not reach the terminal underneath. */
function FlowFrame({
  isTabActive,
  stepKey,
  className,
  onEscape,
  onBackgroundClick,
  children,
}: FlowFrameProps) {
  const { classes, cx } = useStyles();
  const frame = useRef<HTMLElement>(null);
  useEffect(() => {
    const { current } = frame;
    if (!isTabActive || !current) return;
    const fields = [...current.querySelectorAll<HTMLElement>("input:enabled")];
    const field = fields.find((each) => each.checkVisibility());
    const isInUse = current.matches(":focus-within:not(:focus)");
    if (isInUse && (!field || current.querySelector("input:focus"))) return;
    // A page that was rendered while its tab was hidden, or behind the log, could not take the focus itself.
    (field ?? current).focus();
  }, [isTabActive, stepKey]);
  useFlowKeys(isTabActive, ({ key }) => key === "Escape" && onEscape?.(), frame);
  // A key that is still held from the page before must not answer this one.
  const ignoreHeldEnter = (event: KeyboardEvent) => {
    if (event.key !== "Enter" || !event.repeat) return;
    event.preventDefault();
    event.stopPropagation();
  };
  return (
    <section
      ref={frame}
      tabIndex={-1}
      aria-label="Connection"
      className={cx(classes.frame, className)}
      onKeyDownCapture={ignoreHeldEnter}
      onPointerDown={whenTargetIsSelf(onBackgroundClick)}
    >
      <FlowFrameContext value={frame}>{children}</FlowFrameContext>
    </section>
  );
}

interface PanelActions {
  startOver: (options?: StartOverOptions) => void;
  showAsFailed: () => void;
  editHost?: () => void;
}

function usePageActions(props: FlowPanelProps, { startOver, showAsFailed, editHost }: PanelActions) {
  const { connection, activeConnection, updateKeyloomContext, onTryToConnect, onClose } = props;
  const keyloomUsername = useSelector(keyloomUsernameSelector);
  const context = resolveKeyloomContext(connection.perHostKeyloomContexts, connection.host);
  const isIntegrationMissing =
    getHostKeyloomMode(connection.host) !== null && context.keyloomMode === "default";
  const { openKeyloomProfile } = flowForms;
  const integrate =
    isIntegrationMissing && openKeyloomProfile ? () => openKeyloomProfile(keyloomUsername) : undefined;

  const activeContext = resolveKeyloomContext(connection.perHostKeyloomContexts, activeConnection.host);
  const keepChoice = { shouldPreserveKeyloomContext: true, skipConnectionFailed: true };
  const actions: PageActions = {
    onTryToConnect,
    onEditHost: editHost,
    onIntegrate: integrate,
    onTryAgainWithKeyloom: (passkeys) => {
      updateKeyloomContext({ passkeys });
      startOver({ shouldPreserveKeyloomContext: true });
    },
    passkeyHandlers: {
      onClose,
      onSkipToError: showAsFailed,
      onTryAgainWithSecurityPasskeys: (
        selected,
        securityPasskeys,
        { isRecovery, updatedBiometricPasskeys },
      ) => {
        updateKeyloomContext({
          selectedSecurityPasskey: selected,
          securityPasskeys,
          ...(isRecovery && { recoveryFlow: "keyloom-recovery-fido2" }),
          passkeys: withUpdatedPasskeys(activeContext.passkeys, updatedBiometricPasskeys),
        });
        startOver(keepChoice);
      },
      onSkipSecurityPasskeys: (updated = []) => {
        updateKeyloomContext({
          shouldSkipSecurityPasskeys: true,
          recoveryFlow: undefined,
          selectedSecurityPasskey: undefined,
          passkeys: withUpdatedPasskeys(activeContext.passkeys, updated),
        });
        startOver(keepChoice);
      },
    },
  };
  return { actions, integrate };
}
