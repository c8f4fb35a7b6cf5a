import type { Connection } from "#shared/connecting/connection.ts";

type Key = string | { terminalId?: string; connectionId?: string };

/** The connection controllers of a window, by terminal. */
export class ConnectionControllerMap<Controller extends { connection: Connection }> extends Map<
  string,
  Controller
> {
  /** By terminal, or by the connection that a controller has; the terminal counts when no connection fits. */
  override get(key: Key | null | undefined): Controller | undefined {
    if (!key) return undefined;
    if (typeof key === "string") return super.get(key);
    const { connectionId, terminalId } = key;
    const controller = connectionId && this.values().find(({ connection }) => connection.id === connectionId);
    return controller || (terminalId ? super.get(terminalId) : undefined);
  }
}
