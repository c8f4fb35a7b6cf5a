import type { Connection } from "#shared/connecting/connection.ts";
import { Subject } from "../base/events/event-stream.ts";

type Key = string | { terminalId?: string; connectionId?: string };

/** The connection controllers of a window, by terminal. */
export class ConnectionControllerMap<Controller extends { connection: Connection }> extends Map<
  string,
  Controller
> {
  /** Tells the terminal whose controller is there now. */
  readonly onAdded = new Subject<string>();

  override set(terminalId: string, controller: Controller): this {
    super.set(terminalId, controller);
    this.onAdded.emit(terminalId);
    return this;
  }

  /** By terminal, or by the connection that a controller has; the terminal counts when no connection fits. */
  override get(key: Key | null | undefined): Controller | undefined {
    if (!key) return undefined;
    if (typeof key === "string") return super.get(key);
    const { connectionId, terminalId } = key;
    const controller = connectionId && this.values().find(({ connection }) => connection.id === connectionId);
    return controller || (terminalId ? super.get(terminalId) : undefined);
  }
}
