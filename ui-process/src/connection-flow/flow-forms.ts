import type { Host } from "#shared/records/host.ts";
import type { SshKey } from "#shared/records/ssh-key.ts";

/** The forms that a connection flow can open. Each feature registers its own; a missing one is not offered. */
export const flowForms: {
  editHost?: (host: Host) => void;
  /** Rejects with `UserCancelDialogueError` when the form is closed. */
  createKey?: () => Promise<SshKey>;
  openKeyloomProfile?: (username: string) => void;
} = {};
