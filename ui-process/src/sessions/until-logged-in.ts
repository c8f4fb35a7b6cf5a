import type { Stream } from "#shared/event-stream.ts";
import { lastLineOf } from "#shared/terminal/last-line.ts";
import { DisposableStore } from "../base/events/disposable-store.ts";
import { asksForSecret } from "../terminal/password-prompt.ts";

interface Session {
  onShellOutput: Stream<string>;
  onDisconnect: Stream<unknown>;
  onError: Stream<unknown>;
}

/** The answer may be shown behind it. */
const loginQuestion = /(?:login|user(?: ?name)?)\s*:/i;
/** How much of the output is kept; it must hold a prompt. */
const KEPT_CHARACTERS = 2000;
/** A prompt counts as one after this long. */
const PROMPT_REST_MS = 1000;
/** A server that says nothing for this long asks for no login. */
const LONGEST_SILENCE_MS = 30_000;

/**
 * A Telnet server asks for the login in the terminal, and would take a script for the answers. Settles when it asks for
 * something else; the result is false if the session ends before that.
 */
export function untilLoggedIn({ onShellOutput, onDisconnect, onError }: Session): Promise<boolean> {
  return new Promise((resolve) => {
    const listeners = new DisposableStore();
    const end = (isLoggedIn: boolean) => {
      clearTimeout(rest);
      listeners.dispose();
      resolve(isLoggedIn);
    };
    let rest = setTimeout(end, LONGEST_SILENCE_MS, true);
    let output = "";
    const takeOutput = (text: string) => {
      clearTimeout(rest);
      output = (output + text).slice(-KEPT_CHARACTERS);
      const line = lastLineOf(output);
      const isAsked = line === "" || loginQuestion.test(line) || asksForSecret(line);
      if (!isAsked) rest = setTimeout(end, PROMPT_REST_MS, true);
    };
    listeners
      .add(onShellOutput.subscribe(takeOutput))
      .add(onDisconnect.subscribe(() => end(false)))
      .add(onError.subscribe(() => end(false)));
  });
}
