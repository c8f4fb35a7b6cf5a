import type { ITerminalAddon, Terminal } from "@xterm/xterm";
import { createActor, createMachine } from "xstate";
import { invariant } from "#shared/invariant.ts";
import { DisposableStore } from "../../base/events/disposable-store.ts";
import { isLightColor } from "../../kit/colors/terminal-theme-colors.tsx";
import { onTerminalOptionChange } from "../emulator-internals.ts";

const idleMachine = createMachine({
  initial: "idle",
  states: {
    idle: { on: { SCROLL: "active", POINTER_MOVE: "active" } },
    active: {
      on: {
        SCROLL: { target: "active", reenter: true },
        POINTER_MOVE: { target: "active", reenter: true },
      },
      after: { 1200: "idle" },
    },
  },
});

/** Makes the emulator's scroll bar thin, gives it the terminal's colours, and hides it while it is idle. */
export class ScrollbarAddon implements ITerminalAddon {
  #autoHide: boolean;
  #disposables = new DisposableStore();

  constructor({ autoHide }: { autoHide: boolean }) {
    this.#autoHide = autoHide;
  }

  activate(terminal: Terminal): void {
    const viewport = terminal.element?.querySelector<HTMLElement>(".xterm-scrollable-element");
    if (!terminal.element || !viewport) {
      throw new Error("Terminal viewport was not found. Load the scroll bar after the terminal was mounted");
    }
    viewport.classList.add("vellmar-scrollbar");
    viewport.style.setProperty("--scrollbar-width", "6px");
    setColors(viewport, terminal);
    this.#disposables.add(
      onTerminalOptionChange(terminal, (name) => {
        if (name === "theme") setColors(viewport, terminal);
      }),
    );
    if (this.#autoHide) this.#hideWhileIdle(terminal, terminal.element, viewport);
  }

  dispose(): void {
    this.#disposables.dispose();
  }

  #hideWhileIdle(terminal: Terminal, element: HTMLElement, viewport: HTMLElement): void {
    const machine = createActor(idleMachine);
    machine.subscribe((snapshot) => {
      viewport.toggleAttribute("data-scrollbar-hidden", snapshot.value === "idle");
    });
    machine.start();
    viewport.toggleAttribute("data-scrollbar-hidden", true);
    const move = () => machine.send({ type: "POINTER_MOVE" });
    // The emulator's scroll event fires for every line of output, its render event only once per frame.
    let { viewportY } = terminal.buffer.active;
    const watchScrolling = terminal.onRender(() => {
      if (terminal.buffer.active.viewportY === viewportY) return;
      viewportY = terminal.buffer.active.viewportY;
      machine.send({ type: "SCROLL" });
    });
    element.addEventListener("pointermove", move, { passive: true });
    this.#disposables
      .add(() => element.removeEventListener("pointermove", move))
      .add(watchScrolling)
      .add(() => machine.stop());
  }
}

function setColors(viewport: HTMLElement, terminal: Terminal): void {
  const { theme } = terminal.options;
  if (!theme) return;
  const { foreground, background } = theme;
  invariant(foreground && background);
  const colors = {
    "--scrollbar-thumb": `color-mix(in srgb, ${foreground} 25%, transparent)`,
    "--scrollbar-thumb-hover": foreground,
    "--scrollbar-track": `rgb(${isLightColor(background) ? "0 0 0" : "255 255 255"} / 10%)`,
  };
  for (const [name, value] of Object.entries(colors)) viewport.style.setProperty(name, value);
}
