import type { Ref } from "react";
import type { Connection } from "#shared/connecting/connection.ts";
import type { SshKey } from "#shared/records/ssh-key.ts";
import type { SetConnectionOptions } from "./connection-flow-delegate.ts";

/** What every page of a connection flow gets beside what its step is about. */
export interface FlowPageProps {
  isTabActive: boolean;
  /** The one that asks: on the way through a host chain, that of the hop. */
  connection: Connection;
  setConnection: (connection: Connection, options?: SetConnectionOptions) => void;
  onClose: () => void;
  /** The user cannot change the host, or it isn't stored. */
  isSaveToggleDisabled: boolean;
  isConnectionError: boolean;
  /** The page's first field, for whoever gives it the focus later. */
  autoFocusRef?: Ref<HTMLElement>;
  /** Lets the user enter a new key; missing while there is no form for it. */
  onCreateNewKey?: () => Promise<SshKey>;
}
