import type { ITerminalAddon, Terminal } from "@xterm/xterm";

/** Hands the terminal a key press that something else on the page has got. */
export class ForwardKeyboardEventAddon implements ITerminalAddon {
  #terminal: Terminal | undefined;

  activate(terminal: Terminal): void {
    this.#terminal = terminal;
  }

  dispose(): void {
    this.#terminal = undefined;
  }

  readonly forwardEvent = (event: KeyboardEvent): void => {
    // The members of an event stand on its class, where a spread finds none; `keyCode` the emulator still reads.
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
