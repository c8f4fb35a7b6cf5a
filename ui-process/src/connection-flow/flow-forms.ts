import type { Host } from "#shared/records/host.ts";
import type { SshKey } from "#shared/records/ssh-key.ts";

/**
 * Where a connection flow can lead that is no page of its own. Whoever builds a form puts it in; what is missing is not
 * offered.
 */
export const flowForms: {
  editHost?: (host: Host) => void;
  /** Rejects with `UserCancelDialogueError` when the form is closed. */
  createKey?: () => Promise<SshKey>;
  openKeyloomProfile?: (username: string) => void;
} = {};
