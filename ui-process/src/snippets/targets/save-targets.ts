import type { Host } from "#shared/records/host.ts";
import { HostReference } from "#shared/records/host-reference.ts";
import type { Snippet } from "#shared/records/snippet.ts";
import type { EntityForm } from "../../forms/index.ts";
import type { TargetSelection } from "./target-selection.ts";

/** The picked ones among the hosts, in the order in which they were picked. */
export function pickedAmong(hosts: readonly Host[], selection: TargetSelection): Host[] {
  const byId = new Map(hosts.map((host) => [host.local_id, host]));
  return [...selection].flatMap((id) => byId.get(id) ?? []);
}

/** A form that saves by itself does so at once, and shows a failure itself. */
export function saveTargets(form: EntityForm<Snippet>, hosts: readonly Host[]): void {
  void form.setField(
    "targetHosts",
    hosts.map((host) => new HostReference(host)),
  );
  if (!form.isManualSave) form.saveFormInstantly().catch(() => {});
}
