import type { ITerminalAddon, Terminal } from "@xterm/xterm";

/** Forwards to the terminal a key press that another element has received. */
export class ForwardKeyboardEventAddon implements ITerminalAddon {
  #terminal: Terminal | undefined;

  activate(terminal: Terminal): void {
    this.#terminal = terminal;
  }

  dispose(): void {
    this.#terminal = undefined;
  }

  readonly forwardEvent = (event: KeyboardEvent): void => {
    // An event's fields are on its prototype, so a spread would not copy them. The emulator still reads `keyCode`.
    const { key, code, location, repeat, isComposing, keyCode, charCode } = event;
    const { ctrlKey, shiftKey, altKey, metaKey } = event;
    const init = {
      ...{ key, code, location, repeat, isComposing, keyCode, charCode },
      ...{ ctrlKey, shiftKey, altKey, metaKey },
      bubbles: true,
      cancelable: true,
      composed: true,
    };
    this.#terminal?.textarea?.dispatchEvent(new KeyboardEvent(event.type, init));
  };
}
