import type { Store } from "@reduxjs/toolkit";
import type { Dispose } from "#shared/dispose.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { getTerminal } from "#shared/state/terminals-selectors.ts";
import { failureNotice } from "../base/snacks/failure-notice.ts";
import type { TerminalMediator } from "./terminal-mediator.ts";

/** Tells the user that the rest of a snippet was not run, which its output does not show. */
export const noticeDroppedLines = (
  { id, linesForNextShell }: TerminalMediator,
  { dispatch, getState }: Pick<Store<RootState>, "dispatch" | "getState">,
): Dispose =>
  linesForNextShell.onDropped.subscribe(() => {
    const title = getTerminal(getState(), id)?.title ?? "";
    const reason = "The rest was not run, since it is meant for another shell, and none has opened.";
    dispatch(failureNotice(`The snippet in "${title}" was stopped`, reason));
  });
