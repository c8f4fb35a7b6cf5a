import type { Init } from "./base-entity.ts";
import { Group, type GroupFields } from "./group.ts";
import { Host, type HostFields } from "./host.ts";

interface GroupWithChildrenFields extends GroupFields {
  /** The group itself, then every group below it, level by level. */
  children_groups: GroupFields[];
  children_hosts: HostFields[];
}

/** A group with everything that is inside it. */
export class GroupWithChildren extends Group implements GroupWithChildrenFields {
  children_groups: Group[];
  children_hosts: Host[];

  constructor(fields: Init<GroupWithChildrenFields> = {}) {
    super(fields);
    this.children_groups = fields.children_groups?.map((group) => new Group(group)) ?? [];
    this.children_hosts = fields.children_hosts?.map((host) => new Host(host)) ?? [];
  }

  override clone(patch?: Init<GroupWithChildrenFields>): this {
    return super.clone(patch);
  }
}
