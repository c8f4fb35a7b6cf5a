import type { Ref } from "react";
import type { Connection } from "#shared/connecting/connection.ts";
import type { SshKey } from "#shared/records/ssh-key.ts";
import type { SetConnectionOptions } from "./connection-flow-delegate.ts";

/** The props that every page of a connection flow gets besides those of its step. */
export interface FlowPageProps {
  isTabActive: boolean;
  /** The connection that is asking; in a host chain, that of the current hop. */
  connection: Connection;
  setConnection: (connection: Connection, options?: SetConnectionOptions) => void;
  onClose: () => void;
  /** The user cannot change the host, or it isn't stored. */
  isSaveToggleDisabled: boolean;
  isConnectionError: boolean;
  /** The page's first field, so that the flow can focus it later. */
  autoFocusRef?: Ref<HTMLElement>;
  /** Lets the user enter a new key; missing while there is no form for it. */
  onCreateNewKey?: () => Promise<SshKey>;
}
