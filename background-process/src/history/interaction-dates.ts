import type { Reference } from "../storage/relations/reference.ts";
import type { StoredHistoryRow } from "./history-row.ts";
import type { HostInteraction } from "./history-tables.ts";

/** When each host was last connected to, held in memory since every list of hosts shows it. */
export class InteractionDates {
  #historiesById = new Map<number, number>();
  #historiesByLocalId = new Map<number, number>();
  #hostInteractionsById = new Map<number, number>();

  addHistory({ host, connected_at }: Pick<StoredHistoryRow, "host" | "connected_at">): void {
    if (!host || !connected_at) return;
    if (host.id) keepLatest(this.#historiesById, host.id, connected_at);
    if (host.local_id) keepLatest(this.#historiesByLocalId, host.local_id, connected_at);
  }

  addHostInteraction({ host_id, last_interacted_at }: HostInteraction): void {
    keepLatest(this.#hostInteractionsById, host_id, last_interacted_at.getTime());
  }

  get({ local_id, id }: Reference): Date | null {
    const latest = Math.max(
      (id && this.#historiesById.get(id)) || 0,
      (local_id && this.#historiesByLocalId.get(local_id)) || 0,
      (id && this.#hostInteractionsById.get(id)) || 0,
    );
    return latest ? new Date(latest) : null;
  }
}

function keepLatest(dates: Map<number, number>, key: number, date: number): void {
  if (date > (dates.get(key) ?? 0)) dates.set(key, date);
}
