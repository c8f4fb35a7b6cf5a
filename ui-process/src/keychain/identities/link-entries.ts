/*
 * Turns an accepted suggestion into the list of settings that a new identity will be linked to.
 * The entries of the open record come first, one or two of them, and the others follow in a fixed
 * order; the identity sub-form relies on this when it treats the first entry as the open record.
 */
import type { LinkedEntityReference } from "#shared/actions/entities.ts";
import { deepEqual } from "#shared/deep-equal.ts";
import { Group } from "#shared/records/group.ts";
import { Host } from "#shared/records/host.ts";
import type { Identity } from "#shared/records/identity.ts";
import type { AcceptedSuggestion } from "../../credentials/index.ts";

interface LinkEntry {
  entity: Host | Group;
  path: "ssh" | "telnet";
}

/**
 * Reduces a record to the two fields that identify it, so that requests do not carry its settings.
 */
export const referenceTo = ({ entityName, local_id }: Host | Group) =>
  ({ entityName, local_id }) as LinkedEntityReference;

/** What an accepted suggestion links: the settings of the record whose form is open, and those of the others. */
export function initLinkedEntities(current: Host | Group, suggestion: AcceptedSuggestion) {
  // A record without a local_id is replaced by a stand-alone one whose name can be shown in the
  // list.
  const entity = current.local_id === null ? placeholderFor(current) : current;
  const { identityPathName: path } = suggestion;
  const secondPath = path === "ssh" ? "telnet" : "ssh";
  // If the suggestion was accepted for "ssh", this looks at telnet_config, and the other way
  // round.
  const hasSecondConfig = matchConfigIdentity(suggestion.identity, current[`${secondPath}_config`]?.identity);
  const own: LinkEntry[] = hasSecondConfig
    ? [
        { entity, path },
        { entity, path: secondPath },
      ]
    : [{ entity, path }];
  // The open record may be among the suggested ones; it is dropped here because its own entries
  // are already in place. Within one kind of record, ids sort as numbers, so 2 comes before 10.
  const others = suggestion.entities
    .filter((other) => other.entity.entityLocalPath !== entity.entityLocalPath)
    .toSorted(
      ({ entity: a }, { entity: b }) => a.entityName.localeCompare(b.entityName) || a.local_id! - b.local_id!,
    );
  return { entries: [...own, ...others], hasSecondConfig };
}

const placeholderFor = (unsaved: Host | Group) =>
  unsaved instanceof Group ? new Group({ label: "Current entity" }) : new Host({ address: "Current entity" });

function matchConfigIdentity(suggested: Identity, own: Identity | null | undefined): boolean {
  // Keys are compared by local_id, so two copies of the same key record count as equal.
  const loginOf = ({ username, password, ssh_key, hardware_key }: Identity) => [
    username,
    password,
    ssh_key?.local_id,
    hardware_key?.local_id,
  ];
  // A visible identity never matches, as that setting already refers to a shared one. Missing
  // settings give false as well.
  return own?.is_visible === false && deepEqual(loginOf(own), loginOf(suggested));
}
