import { useEffect, useState } from "react";
import { useStore } from "react-redux";
import { convertErrorTypeToFailureReason } from "#shared/analytics/connection-properties.ts";
import { Connection, type ConnectionAnalytics } from "#shared/connecting/connection.ts";
import type { ConnectionDelegate, ConnectionFailure } from "#shared/connecting/connection-delegate.ts";
import { extendDelegate } from "#shared/connecting/connection-delegates.ts";
import type { Host } from "#shared/records/host.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { setUpConnection } from "../services/set-up-connection.ts";
import { ConnectionFlowDelegate, type FlowHandlers, type FlowOrigin } from "./connection-flow-delegate.ts";
import { prepareAttempt } from "./prepare-attempt.ts";

/** Joins a connection with the view that shows its flow, which can mount later and be remounted. */
export interface ConnectContext extends FlowOrigin {
  setProps(handlers: FlowHandlers): void;
  /** Whether the connecting view is still mounted. */
  isConnectionFlowPresent: boolean;
}

type ErrorHandler = (message: string, host: Host) => void;

export interface ConnectOptions {
  host: Host;
  /** Creates the handler for failures that no view can show any more. */
  createErrorHandler: () => ErrorHandler;
  /** The connection's purpose and origin, for analytics events. */
  analytics: { type: string; connectionOrigin: string };
}

function createConnectContext(): ConnectContext {
  const context: ConnectContext = {
    props: null,
    isConnectionFlowPresent: true,
    setProps(handlers) {
      context.props = handlers;
    },
  };
  return context;
}

/** A connection to a host for something other than a terminal. It is aborted when the view unmounts. */
export function useConnectContext(options: ConnectOptions): {
  connectContext: ConnectContext;
  connection: Connection | null;
} {
  const [connectContext] = useState(createConnectContext);
  const [connection, setConnection] = useState<Connection | null>(null);
  useConnectionWithFeatureSet(options, connectContext, setConnection);
  useEffect(() => {
    connectContext.isConnectionFlowPresent = true;
    return () => {
      connectContext.isConnectionFlowPresent = false;
    };
  }, [connectContext]);
  useEffect(
    () => () => {
      if (connection && !connection.signal.aborted) connection.abort();
    },
    [connection],
  );
  return { connectContext, connection };
}

/** Creates the connection once, on mount. A different host needs a new view. */
function useConnectionWithFeatureSet(
  { host, createErrorHandler, analytics }: ConnectOptions,
  connectContext: ConnectContext,
  setConnection: (connection: Connection) => void,
): void {
  const store = useStore<RootState>();
  useEffect(() => {
    const state = store.getState();
    const connection = setUpConnection(
      new Connection({ host, protocol: "ssh" }),
      state,
      store.dispatch,
      analytics.type,
    );
    const { analyticsHelper } = connection;
    analyticsHelper?.connectionInitiated({ connectionOrigin: analytics.connectionOrigin });
    setConnection(
      prepareAttempt(state, connection).clone({
        delegate: createFlowDelegateWithAnalytics({
          connectContext,
          host,
          createErrorHandler,
          analyticsHelper,
        }),
      }),
    );
  }, []);
}

interface DelegateOptions extends Pick<ConnectOptions, "host" | "createErrorHandler"> {
  connectContext: ConnectContext;
  analyticsHelper: ConnectionAnalytics | null;
}

/** A delegate that forwards everything to the view, and reports failures to analytics before they are shown. */
export function createFlowDelegateWithAnalytics({
  connectContext,
  host,
  createErrorHandler,
  analyticsHelper,
}: DelegateOptions): ConnectionDelegate {
  const handleError = createErrorHandler();
  const delegate = new ConnectionFlowDelegate(connectContext);
  const reportFailure = (failure: ConnectionFailure) =>
    analyticsHelper?.connectionFailed({
      failureReason: convertErrorTypeToFailureReason(failure.errorType),
      errorCode: failure.errorCode,
      sshServer: failure.softwareVersion,
      numberOfFailedKeyloomKeys: failure.numberOfFailedKeyloomKeys,
    });
  return extendDelegate(delegate, {
    onError: (failure) => {
      reportFailure(failure);
      const { props, isConnectionFlowPresent } = connectContext;
      if (isConnectionFlowPresent && props) props.onConnectionError(failure.message);
      else handleError(failure.message, host);
    },
    chooseKeyloomRegularPasskeys: (passkeys, failure) => {
      reportFailure(failure);
      delegate.chooseKeyloomRegularPasskeys(passkeys, failure);
    },
  });
}
