import type { Group } from "#shared/records/group.ts";
import type { Host } from "#shared/records/host.ts";
import type { FieldChange } from "../../forms/index.ts";

/** All that the fields, sections and cards of a host or group need of their form, whichever hook saves it. */
export interface EditedRecord {
  editableEntity: Host | Group;
  /** The record as last saved. */
  baseEntity: Host | Group;
  isDisabled: boolean;
  updateFieldValues(changes: readonly FieldChange<Host | Group>[]): unknown;
}

/** The panels of the Hosts page differ in a few points from all other forms of hosts and groups. */
export interface BodyOptions {
  isOnHostsPage?: boolean;
}
