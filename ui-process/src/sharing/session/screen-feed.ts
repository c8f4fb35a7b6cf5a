import { DisposableStore } from "../../base/events/disposable-store.ts";
import { serializeHiddenModes } from "../../terminal/emulator-internals.ts";
import type { TerminalApi } from "../../terminal/terminal-api.ts";
import type { DataConnection } from "../transport/data-connection.ts";
import type { MultiplayerMessageSender } from "./message-sender.ts";
import { SecretFilter } from "./secret-filter.ts";
import { unfinishedSequenceOf } from "./unfinished-sequence.ts";

/** Half of what a data channel holds, which leaves room for the messages about control. */
const MAX_BACKLOG_BYTES = 8 * 1024 * 1024;
const RESET = "\x1bc";

/**
 * Keeps the guests' screens equal to the host's. Output is passed on at the moment when the host's emulator has taken
 * it, so a copy of the screen, a resize and the output around them are always in the order in which the host saw them.
 */
export class ScreenFeed {
  readonly #terminalApi: TerminalApi;
  readonly #sender: MultiplayerMessageSender;
  readonly #listeners = new DisposableStore();
  /** The guests that are not too far behind. */
  readonly #following = new Set<DataConnection>();
  /** A guest who knew the secret could write a text that the host's terminal takes for its shell's reports. */
  readonly #secretFilter: SecretFilter;
  /** The start of an escape sequence whose rest is still to come. */
  #unfinished = "";

  constructor(terminalApi: TerminalApi, sender: MultiplayerMessageSender) {
    this.#terminalApi = terminalApi;
    this.#sender = sender;
    this.#secretFilter = new SecretFilter(terminalApi.shellIntegrationBridgeAddon.reportSecret);
    this.#listeners
      .add(terminalApi.flowControl.onWritten.subscribe((text) => this.#passOn(text)))
      .add(
        terminalApi.onClear.subscribe(() => {
          for (const guest of this.#following) this.#sendScreen(guest);
        }),
      )
      .add(terminalApi.onResize.subscribe(() => this.#sendSettings([...this.#following])));
  }

  add(guest: DataConnection): void {
    this.#sendScreen(guest);
    guest.backlog.onCaughtUp.subscribe(() => this.#following.has(guest) || this.#sendScreen(guest));
    guest.onClose.subscribe(() => this.#following.delete(guest));
  }

  dispose(): void {
    this.#listeners.dispose();
  }

  /** The host never waits: a guest that is too far behind misses output, and gets the screen once it has caught up. */
  #passOn(output: string): void {
    const text = this.#secretFilter.take(output);
    this.#unfinished = unfinishedSequenceOf(this.#unfinished + text);
    for (const guest of this.#following)
      if (guest.backlog.bytes > MAX_BACKLOG_BYTES) this.#following.delete(guest);
    if (this.#following.size > 0)
      this.#sender.sendTerminalData(text, "terminal-output", [...this.#following]);
  }

  #sendScreen(guest: DataConnection): void {
    if (!guest.isOpen) return;
    const screen = this.#terminalApi.serialize(0) + serializeHiddenModes(this.#terminalApi.terminal);
    this.#sendSettings([guest]);
    const shown = this.#secretFilter.clean(screen);
    this.#sender.sendInitTerminalBufferData(RESET + shown + this.#unfinished, [guest]);
    this.#following.add(guest);
  }

  #sendSettings(guests: DataConnection[]): void {
    const { cols, rows } = this.#terminalApi.size;
    this.#sender.sendHostSettings([cols, rows], guests);
  }
}
