/*
 * Subscribes to three streams of a terminal and turns each report into an action on the state. A
 * started command also arms a timer that later marks it as durational; the next start, an exit or
 * the disposal of the returned store clears that timer. The caller owns the store and has to
 * dispose of it to end the subscriptions.
 */
import type { Action } from "#shared/actions/create-action.ts";
import {
  markActiveTerminalCommandAsDurational,
  setActiveTerminalCommandExited,
  setActiveTerminalCommandStarted,
  setTerminalCwd,
} from "#shared/state/terminal-shell.ts";
import { DisposableStore } from "../base/events/disposable-store.ts";
import type { TerminalApi } from "./terminal-api.ts";

/** After this long a command counts as long-running. */
const DURATIONAL_AFTER_MS = 5000;

/** Keeps a shell's directory and running command in the state, as far as the shell reports them. */
export function followShell(
  { id: terminalId, onCwdChange, onCommandStarted, onCommandExited }: TerminalApi,
  dispatch: (action: Action) => unknown,
  reportsFromStart: () => boolean,
): DisposableStore {
  let timer: ReturnType<typeof setTimeout> | undefined;
  return new DisposableStore()
    .add(
      onCwdChange.subscribe((cwd) => {
        dispatch(setTerminalCwd({ terminalId, cwd, isFromStart: reportsFromStart() }));
      }),
    )
    .add(
      onCommandStarted.subscribe(({ cmd }) => {
        // A start may follow another with no exit between. With starts at 0 and 3 seconds, the
        // first timer would mark the second command after only 2.
        clearTimeout(timer);
        dispatch(setActiveTerminalCommandStarted({ terminalId, command: cmd }));
        timer = setTimeout(
          () => dispatch(markActiveTerminalCommandAsDurational({ terminalId })),
          DURATIONAL_AFTER_MS,
        );
      }),
    )
    .add(
      onCommandExited.subscribe(({ exitCode }) => {
        clearTimeout(timer);
        const result = { exitCode: Number(exitCode), endTimestamp: Date.now() };
        dispatch(setActiveTerminalCommandExited({ terminalId, ...result }));
      }),
    )
    .add(() => clearTimeout(timer));
}
