import { Group } from "#shared/records/group.ts";
import { Host } from "#shared/records/host.ts";
import { isIdentityEditable } from "#shared/records/identity-editable.ts";
import { hasEdits } from "#shared/records/merge-edits.ts";

const isHostOrGroup = (record: unknown) => record instanceof Host || record instanceof Group;

const withoutCredentials = (record: Host | Group) => ({
  ...record,
  ssh_config: record.ssh_config && { ...record.ssh_config, identity: null },
  telnet_config: record.telnet_config && { ...record.telnet_config, identity: null },
});

/** The one change that a viewer may make to a host or group, since such credentials go to their personal vault. */
export const changesOnlyOwnCredentials = (stored: unknown, edited: unknown): boolean =>
  isHostOrGroup(stored) &&
  isHostOrGroup(edited) &&
  isIdentityEditable(stored, true) &&
  !hasEdits(withoutCredentials(stored), withoutCredentials(edited));
