import { Group } from "#shared/records/group.ts";
import { Host } from "#shared/records/host.ts";
import { isIdentityEditable } from "#shared/records/identity-editable.ts";
import { hasEdits } from "#shared/records/merge-edits.ts";

const isHostOrGroup = (record: unknown) => record instanceof Host || record instanceof Group;

/**
 * A stored host or group with the user's own credentials as they were edited: the one change that a viewer may make, since
 * such credentials go to their personal vault. Nothing if these are as they were.
 */
export function withOwnCredentials(stored: unknown, edited: unknown): object | undefined {
  if (!isHostOrGroup(stored) || !isHostOrGroup(edited) || !isIdentityEditable(stored, true)) return undefined;
  const { ssh_config, telnet_config } = stored;
  const allowed = {
    ...stored,
    ssh_config: ssh_config && { ...ssh_config, identity: edited.ssh_config?.identity ?? null },
    telnet_config: telnet_config && { ...telnet_config, identity: edited.telnet_config?.identity ?? null },
  };
  return hasEdits(stored, allowed) ? allowed : undefined;
}
