import type { Connection } from "#shared/connecting/connection.ts";
import { Subject } from "#shared/event-stream.ts";

type Key = string | { terminalId?: string; connectionId?: string };

/** The connection controllers of a window, by terminal. */
export class ConnectionControllerMap<Controller extends { connection: Connection }> extends Map<
  string,
  Controller
> {
  /** Emits the id of a terminal whose controller has just been added. */
  readonly onAdded = new Subject<string>();

  override set(terminalId: string, controller: Controller): this {
    super.set(terminalId, controller);
    this.onAdded.emit(terminalId);
    return this;
  }

  /** Looks a controller up by its terminal's id or by its connection. A matching connection takes precedence. */
  override get(key: Key | null | undefined): Controller | undefined {
    if (!key) return undefined;
    if (typeof key === "string") return super.get(key);
    const { connectionId, terminalId } = key;
    const controller = connectionId && this.values().find(({ connection }) => connection.id === connectionId);
    return controller || (terminalId ? super.get(terminalId) : undefined);
  }
}
