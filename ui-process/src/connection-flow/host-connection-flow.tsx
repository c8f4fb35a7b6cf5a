import { useEffect, useRef, useState } from "react";
import { useStore } from "react-redux";
import { Connection } from "#shared/connecting/connection.ts";
import type { Host } from "#shared/records/host.ts";
import type { UiState } from "../app/window/create-store-for-ui.ts";
import { setUpConnection } from "../services/set-up-connection.ts";
import { FlowPanel, type FlowPanelProps } from "./flow-panel.tsx";
import { lookOfQuestion, reportQuestion } from "./questions.tsx";
import { createSessionAttempt } from "./session-attempt.ts";

interface HostConnectionFlowProps<Session>
  extends Pick<FlowPanelProps, "finishStepIcon" | "hostEditing" | "isHostAlwaysEditable"> {
  host: Host;
  /** The connection's purpose and origin, for analytics events. */
  analytics: { type: string; connectionOrigin: string };
  isTabActive?: boolean;
  /** Opens what the connection is for. The session must end when its connection is aborted. */
  openSession: (connection: Connection) => Promise<Session>;
  onSucceeded: (session: Session) => void;
  /** The session was open, and has failed. */
  onLost?: (message: string) => void;
  onCancel: () => void;
  /** Called when the flow needs the user, to answer a question or to see a failure. */
  onShowConnectionFlow?: () => void;
  onHideConnectionFlow?: () => void;
}

/** Connects to a saved host for something other than a terminal, from the moment it mounts. */
export function HostConnectionFlow<Session>(props: HostConnectionFlowProps<Session>) {
  const { host, analytics, isTabActive = true, onCancel, ...panelProps } = props;
  const { finishStepIcon, hostEditing = "on the Hosts screen", isHostAlwaysEditable } = panelProps;
  const store = useStore<UiState>();
  const latest = useRef(props);
  latest.current = props;
  const [attempt] = useState(() =>
    createSessionAttempt<Session>({
      store,
      connection: setUpConnection(
        new Connection({ host, protocol: "ssh" }),
        store.getState(),
        store.dispatch,
        analytics.type,
      ),
      openSession: (connection) => latest.current.openSession(connection),
      onSucceeded: (session) => latest.current.onSucceeded(session),
      // By then, this view may show another host.
      onLost: props.onLost,
      onQuestion: reportQuestion,
    }),
  );
  useEffect(() => {
    const { analyticsHelper } = attempt.state.get().connection;
    analyticsHelper?.connectionInitiated({ connectionOrigin: analytics.connectionOrigin });
    let neededUser = false;
    const stopListening = attempt.state.subscribe(() => {
      const { flow, isShowLogs } = attempt.state.get();
      const { question, isConnectionError } = flow;
      const needsUser =
        isConnectionError ||
        // The log comes up by itself while the server waits for its user.
        isShowLogs ||
        (question !== null && lookOfQuestion(question.name)?.text !== undefined);
      if (needsUser && !neededUser) latest.current.onShowConnectionFlow?.();
      neededUser = needsUser;
    });
    void attempt.connect();
    return () => {
      stopListening();
      // A session that has succeeded belongs to the caller.
      if (!attempt.state.get().flow.isConnected) attempt.abandon();
      latest.current.onHideConnectionFlow?.();
    };
  }, [attempt]);

  const cancel = () => {
    attempt.state.get().connection.analyticsHelper?.connectionFailed({ failureReason: "Canceled" });
    onCancel();
  };
  return (
    <FlowPanel
      attempt={attempt}
      isTabActive={isTabActive}
      onClose={cancel}
      hostEditing={hostEditing}
      isHostAlwaysEditable={isHostAlwaysEditable}
      finishStepIcon={finishStepIcon}
    />
  );
}
