import type { Terminal } from "@xterm/xterm";
import { invariant } from "#shared/invariant.ts";
import { windowClipboard } from "../base/desktop/clipboard.ts";
import type { TerminalApi } from "../terminal/terminal-api.ts";
import { type ResolveShellProvider, TerminalMediator } from "./terminal-mediator.ts";
import type { TerminalSharing } from "./terminal-sharing.ts";

interface WidgetModule {
  TerminalApi: typeof TerminalApi;
  emulator: { Terminal: typeof Terminal };
}

/** The terminals of a window, each with its mediator. */
export class TerminalMediatorPool {
  #mediators = new Map<string, TerminalMediator>();
  #widgetLoading: Promise<void> | undefined;
  #widget: WidgetModule | undefined;
  #sharing: TerminalSharing;
  #getShellProvider: ResolveShellProvider;
  #onCreated: (mediator: TerminalMediator) => void;

  constructor(
    sharing: TerminalSharing,
    getShellProvider: ResolveShellProvider,
    /** Called for every terminal as soon as it is created. */
    onCreated: (mediator: TerminalMediator) => void = () => {},
  ) {
    this.#sharing = sharing;
    this.#getShellProvider = getShellProvider;
    this.#onCreated = onCreated;
  }

  get isWidgetLoaded(): boolean {
    return this.#widget !== undefined;
  }

  /** Fetches the emulator, which no window needs before its first terminal. */
  load(): Promise<void> {
    this.#widgetLoading ??= Promise.all([import("../terminal/terminal-api.ts"), import("@xterm/xterm")]).then(
      ([{ TerminalApi }, emulator]) => {
        this.#widget = { TerminalApi, emulator };
      },
    );
    return this.#widgetLoading;
  }

  find(id: string): TerminalMediator | undefined {
    return this.#mediators.get(id);
  }

  values(): IterableIterator<TerminalMediator> {
    return this.#mediators.values();
  }

  getOrCreateInstance(id: string, { osc52Enabled }: { osc52Enabled: boolean }): TerminalMediator {
    const existing = this.#mediators.get(id);
    if (existing) return existing;
    invariant(this.#widget);
    const { TerminalApi, emulator } = this.#widget;
    const terminalApi = new TerminalApi({ id, clipboard: windowClipboard, emulator, osc52Enabled });
    const mediator = new TerminalMediator({
      id,
      terminalApi,
      multiplayerShellBridge: this.#sharing.createBridge(terminalApi),
      getShellProvider: this.#getShellProvider,
    });
    this.#mediators.set(id, mediator);
    this.#onCreated(mediator);
    return mediator;
  }

  disposeInstance(id: string): void {
    const mediator = this.#mediators.get(id);
    this.#mediators.delete(id);
    // Dispose the session first, because its last output still needs the terminal.
    mediator?.dispose();
    mediator?.terminalApi.dispose();
  }

  dispose(): void {
    for (const id of [...this.#mediators.keys()]) this.disposeInstance(id);
  }
}
