import { useEffect, useReducer, useRef } from "react";
import { useDispatch, useSelector } from "react-redux";
import { closeTerminal } from "#shared/actions/terminal.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import type { WorkspaceTab } from "#shared/state/tab-record.ts";
import { bellSoundSelector, scrollbackSizeSelector } from "#shared/state/terminal-settings.ts";
import { activateTerminal } from "#shared/state/terminals.ts";
import { getTerminal, selectWorkspaceByTab } from "#shared/state/terminals-selectors.ts";
import { setLastActiveTerminalId } from "#shared/state/workspaces.ts";
import { defineStyles } from "../kit/define-styles.ts";
import type { ConnectionController } from "../sessions/connection-controller.ts";
import { TerminalConnectionFlow } from "../sessions/terminal-connection-flow.tsx";
import { useWindowSingletons } from "../sessions/window-singletons.ts";
import { TerminalView } from "../terminal/terminal-view.tsx";
import { WorkspaceProvider } from "../workspaces/workspace-context.tsx";
import { SearchOverlay } from "./search-overlay.tsx";
import { selectUsedTerminalId } from "./theme-colors-state.ts";

interface WorkspaceTabScreenProps {
  tab: WorkspaceTab;
  onScreen: boolean;
}

/** A tab with several terminals, which shows the one that was used last. */
export function WorkspaceTabScreen({ tab, onScreen }: WorkspaceTabScreenProps) {
  const workspace = useSelector((state: RootState) => selectWorkspaceByTab(state, tab));
  const shownId = useSelector((state: RootState) => workspace && selectUsedTerminalId(state, workspace));
  const dispatch = useDispatch();
  const workspaceId = workspace?.id;
  useEffect(() => {
    if (workspaceId && shownId) dispatch(setLastActiveTerminalId({ workspaceId, terminalId: shownId }));
  }, [workspaceId, shownId, dispatch]);
  const shown = useRef(shownId);
  shown.current = shownId;
  useEffect(() => {
    if (onScreen && shown.current) dispatch(activateTerminal(shown.current));
  }, [onScreen, dispatch]);
  if (!workspace) return null;
  return (
    <WorkspaceProvider workspace={workspace}>
      {shownId && <WorkspaceTerminal key={shownId} terminalId={shownId} onScreen={onScreen} />}
    </WorkspaceProvider>
  );
}

function WorkspaceTerminal({ terminalId, onScreen }: { terminalId: string; onScreen: boolean }) {
  const controller = useController(terminalId);
  return controller && <WorkspaceTerminalView connectionFlowController={controller} onScreen={onScreen} />;
}

/** The controller is created a moment after its terminal's record. */
function useController(terminalId: string): ConnectionController | undefined {
  const { controllerMap } = useWindowSingletons();
  const [, lookAgain] = useReducer((count: number) => count + 1, 0);
  useEffect(() => controllerMap.onAdded.subscribe(lookAgain), [controllerMap]);
  return controllerMap.get(terminalId);
}

const useStyles = defineStyles()({
  view: { position: "relative", height: "100%", overflow: "hidden" },
});

interface WorkspaceTerminalViewProps {
  connectionFlowController: ConnectionController;
  onScreen: boolean;
}

function WorkspaceTerminalView({ connectionFlowController, onScreen }: WorkspaceTerminalViewProps) {
  const { classes } = useStyles();
  const dispatch = useDispatch();
  const { connection, mediator } = connectionFlowController;
  const { id, terminalApi } = mediator;
  const scheme = useSelector((state: RootState) => getTerminal(state, id)?.colorScheme);
  const isConnecting = useSelector(
    (state: RootState) => getTerminal(state, id)?.connectionFlow?.isConnected === false,
  );
  const bellSound = useSelector(bellSoundSelector);
  const scrollback = useSelector(scrollbackSizeSelector);

  // A connection flow that is still asking keeps the focus.
  useEffect(() => {
    if (!onScreen || isConnecting) return;
    const frame = requestAnimationFrame(() => terminalApi.focus());
    return () => cancelAnimationFrame(frame);
  }, [onScreen, isConnecting, terminalApi]);

  if (!scheme) return null;
  return (
    <div className={classes.view} style={{ background: scheme.backgroundColor }}>
      <TerminalView
        terminalApi={terminalApi}
        colorScheme={scheme}
        onScreen={onScreen}
        backspace={connection.host.backspace}
        bellSound={bellSound}
        scrollback={scrollback}
      />
      <SearchOverlay colorScheme={scheme} onScreen={onScreen} isCovered={isConnecting} />
      <TerminalConnectionFlow
        connectionController={connectionFlowController}
        onClose={() => dispatch(closeTerminal(id))}
        isTabActive={onScreen}
      />
    </div>
  );
}
