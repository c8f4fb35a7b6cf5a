import type { Connection } from "#shared/connecting/connection.ts";
import type { KeyloomConnectionContext } from "#shared/records/keyloom-context.ts";
import type { SshKey } from "#shared/records/ssh-key.ts";
import type { SetConnectionOptions, StartOverOptions } from "./connection-attempt.ts";
import type { PendingSaves } from "./pending-saves.ts";

/** The props that every page of a connection flow gets besides the data of its question. */
export interface FlowPageProps {
  /** Differs for a question that is asked again. */
  questionId: string;
  isTabActive: boolean;
  /** The connection that is asking; in a host chain, that of the current hop. */
  connection: Connection;
  /** Takes what is to be saved once the server has let the user in. */
  saves: Pick<PendingSaves, "add">;
  setConnection: (connection: Connection, options?: SetConnectionOptions) => void;
  /** Connects with what the page has filled in, when no connecting code waits for it. */
  onSubmit: (connection: Connection) => void;
  onClose: () => void;
  /** The user cannot change the host, or it isn't stored. */
  isSaveToggleDisabled: boolean;
  isConnectionError: boolean;
  /** Lets the user enter a new key; missing while there is no form for it. */
  onCreateNewKey?: () => Promise<SshKey>;
  onEditHost?: () => void;
  /** Opens the site on which the user sets their identity up for this host, if that is what is missing. */
  onIntegrate?: () => void;
  /** Starts over with another choice of passkeys. */
  onTryOtherPasskeys: (choice: Partial<KeyloomConnectionContext>, options?: StartOverOptions) => void;
  /** What the user has chosen for the passkeys so far. */
  keyloomContext: KeyloomConnectionContext;
  /** Shows the connection as failed, with its log. */
  onSkipToError: () => void;
}
