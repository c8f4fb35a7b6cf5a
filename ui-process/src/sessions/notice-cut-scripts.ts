import type { Store } from "@reduxjs/toolkit";
import type { Dispose } from "#shared/dispose.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { getTerminal } from "#shared/state/terminals-selectors.ts";
import { failureNotice } from "../base/snacks/failure-notice.ts";
import type { TerminalMediator } from "./terminal-mediator.ts";

/** Tells the user that a script has not run to its end, which its output may not show. */
export const noticeCutScripts = (
  { id, onScriptCutOff }: TerminalMediator,
  { dispatch, getState }: Pick<Store<RootState>, "dispatch" | "getState">,
): Dispose =>
  onScriptCutOff.subscribe((reason) => {
    const title = getTerminal(getState(), id)?.title ?? "";
    const message = `The rest was not run, since ${reason}`;
    dispatch(failureNotice(`The snippet in "${title}" was stopped`, message));
  });
