import { StateSubject } from "#shared/event-stream.ts";
import { supportsPasswordPromptDetection } from "#shared/records/protocols.ts";
import { debounce } from "#shared/throttle.ts";
import { DisposableStore } from "../../base/events/disposable-store.ts";
import type { TerminalMediator } from "../../sessions/terminal-mediator.ts";
import { isPasswordPrompt } from "../../terminal/password-prompt.ts";

const OUTPUT_REST_MS = 100;
const LINE_CHECK_DELAY_MS = 200;

/** A command that is being typed may end in the same words, but its shell would show the password and run it. */
export const showsPasswordPrompt = ({ terminalApi }: TerminalMediator): boolean =>
  !terminalApi.shellIntegrationBridgeAddon.isAtPrompt &&
  terminalApi.tryDetectPasswordPrompt(isPasswordPrompt);

/** Tells when a terminal's output has come to rest at a question for a password, and when it has gone on. */
export class PasswordPromptDetector {
  readonly onPrompt = new StateSubject<boolean>();
  readonly #disposables = new DisposableStore();

  activate(mediator: TerminalMediator): void {
    // The line on the screen decides, since a prompt may arrive in several pieces.
    const checkLine = debounce(() => {
      if (!supportsPasswordPromptDetection(mediator.currentConnection?.protocol)) return;
      if (showsPasswordPrompt(mediator)) this.onPrompt.emit(true);
    }, LINE_CHECK_DELAY_MS);
    const checkOutput = debounce(() => {
      this.onPrompt.emit(false);
      checkLine();
    }, OUTPUT_REST_MS);
    // Counted from when the emulator has taken the output in, which on a busy machine is long after it came.
    const output = mediator.terminalApi.terminal.onWriteParsed(() => checkOutput());
    this.#disposables.add(output).add(checkOutput.cancel).add(checkLine.cancel);
    checkLine();
  }

  dispose(): void {
    this.#disposables.dispose();
  }
}
