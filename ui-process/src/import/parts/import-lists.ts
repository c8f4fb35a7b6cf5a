/*
 * Describes for each kind of entity how it is found in the wizard's context, ticked, shown and
 * searched. A list reads its entities and its selection through functions and turns a changed
 * selection into an event for the machine, so the component that draws the lists needs no
 * knowledge of the kinds.
 */
import {
  mdiCodeBraces,
  mdiFolderOutline,
  mdiKeyOutline,
  mdiServerOutline,
  mdiSwapHorizontal,
  mdiTagOutline,
} from "@mdi/js";
import {
  fileNameOf,
  type RawGroup,
  type RawHost,
  type RawKeyFile,
  type RawPortForwardingRule,
  type RawSnippet,
} from "#shared/import/raw-entities.ts";
import { keyType } from "#shared/records/key-types.ts";
import { formatPfRule } from "#shared/records/port-forwarding-rule.ts";
import { createPathIcon, type Icon } from "../../kit/index.ts";
import type { ReadEntities, Selection } from "../import-context.ts";
import type { ImportEvent } from "../import-machine.ts";

/** One of the lists from which the user picks what to import. */
export interface ImportList<Entity = unknown> {
  title: string;
  icon: Icon;
  /**
   * Must yield the same objects that selectedOf holds, since ticks are looked up by reference.
   */
  entitiesOf(read: ReadEntities): readonly Entity[];
  selectedOf(selection: Selection): ReadonlySet<Entity>;
  /**
   * Takes the complete new selection, not the difference, and only builds the event; the caller
   * sends it.
   */
  change(selected: ReadonlySet<Entity>): ImportEvent;
  describe(entity: Entity): { title: string; subtitle?: string };
  /** What the filter searches. */
  textsOf(entity: Entity): (string | number | undefined)[];
}

const iconOf = (path: string) => createPathIcon("ImportListIcon", path, 16);

/**
 * The name picks the field to read and the one to write. The event holds this field alone, so the
 * machine's assign leaves the other selections as they are.
 */
const keptIn = <Name extends keyof Selection>(name: Name) => ({
  selectedOf: (selection: Selection) => selection[name],
  change: (selected: Selection[Name]): ImportEvent => ({
    type: "CHANGE_SELECTION",
    selection: { [name]: selected },
  }),
});

const groups: ImportList<RawGroup> = {
  title: "Groups",
  icon: iconOf(mdiFolderOutline),
  entitiesOf: (read) => read.groups,
  ...keptIn("selectedGroups"),
  describe: ({ label }) => ({ title: label }),
  textsOf: ({ label }) => [label],
};

const hosts: ImportList<RawHost> = {
  title: "Hosts",
  icon: iconOf(mdiServerOutline),
  entitiesOf: (read) => read.hosts,
  ...keptIn("selectedHosts"),
  describe({ label, address, sshConfig, telnetConfig, identity }) {
    // A missing port counts as the standard one. A host "db" with SSH on 2222 is shown as
    // "db:2222", and a label that already ends so is kept.
    const isUnusual = (sshConfig?.port ?? 22) !== 22 || (telnetConfig?.port ?? 23) !== 23;
    const port = `:${sshConfig?.port ?? telnetConfig?.port}`;
    // Stands in for a missing address: SSH with the user "root" gives "ssh, root".
    const ways = [sshConfig && "ssh", telnetConfig && "telnet", identity.username];
    return {
      // The label of a jump host can hold its port already.
      title: isUnusual && !label.endsWith(port) ? label + port : label,
      subtitle: address || ways.filter(Boolean).join(", "),
    };
  },
  textsOf: ({ address, label, sshConfig }) => [address, label, sshConfig?.port],
};

const tags: ImportList<string> = {
  title: "Tags",
  icon: iconOf(mdiTagOutline),
  entitiesOf: (read) => read.rawEntities.tags,
  ...keptIn("selectedTags"),
  describe: (tag) => ({ title: tag }),
  textsOf: (tag) => [tag],
};

const keys: ImportList<RawKeyFile> = {
  title: "Keys",
  icon: iconOf(mdiKeyOutline),
  // A key file that is in both sources is listed once, at its place among the identity files.
  entitiesOf: (read) => [...new Set([...read.identityFiles, ...read.keyPaths])],
  selectedOf: (selection) => selection.selectedIdentityFiles.union(selection.selectedKeyPaths),
  // The machine splits the set again by origin, so a key that belongs to both sources is ticked or
  // cleared in both.
  change: (selected) => ({ type: "CHANGE_KEYS", keys: selected }),
  describe: ({ path, content }) => ({
    title: fileNameOf(path),
    subtitle: keyType(content).replace("Type ", ""),
  }),
  // Searches the whole path, so a folder's name finds its keys although the title shows only the
  // file name.
  textsOf: ({ path }) => [path],
};

const rules: ImportList<RawPortForwardingRule> = {
  title: "PF rules",
  icon: iconOf(mdiSwapHorizontal),
  entitiesOf: (read) => read.pfRules,
  ...keptIn("selectedPFRules"),
  // Without a label the formatted rule moves up to the title, so that it isn't shown twice.
  describe: (rule) =>
    rule.label ? { title: rule.label, subtitle: formatPfRule(rule) } : { title: formatPfRule(rule) },
  textsOf: (rule) => [formatPfRule(rule)],
};

const snippets: ImportList<RawSnippet> = {
  title: "Snippets",
  icon: iconOf(mdiCodeBraces),
  entitiesOf: (read) => read.rawEntities.snippets,
  ...keptIn("selectedSnippets"),
  describe: ({ label, script }) => ({ title: label, subtitle: script }),
  textsOf: ({ label, script }) => [label, script],
};

/**
 * The order here is the order on screen. The entity types are widened to unknown, which TypeScript
 * allows because the interface declares methods and not function properties. It therefore won't
 * notice an entity handed to the wrong list; callers must keep the two together.
 */
export const importLists: ImportList[] = [groups, hosts, tags, keys, rules, snippets];
