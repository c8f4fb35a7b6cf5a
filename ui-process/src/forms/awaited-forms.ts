import type { Dispatch, SetStateAction } from "react";
import { UserCancelDialogueError } from "#shared/errors.ts";

/** The state of a form whose opener waits for its result; nothing while the form is closed. */
export type AwaitedForm<Result> = Pick<PromiseWithResolvers<Result>, "resolve" | "reject"> | undefined;

/** Opens the form through its state, and closes it again when it has been answered, unless it was opened anew. */
export function awaitFormResult<Result>(
  setState: Dispatch<SetStateAction<AwaitedForm<Result>>>,
): Promise<Result> {
  const { promise, ...state } = Promise.withResolvers<Result>();
  setState(state);
  return promise.finally(() => setState((current) => (current === state ? undefined : current)));
}

export const isFormAwaitingResult = <Result>(state: AwaitedForm<Result>): boolean => state !== undefined;

export function resolveForm<Result>(state: AwaitedForm<Result>, value: Result): void {
  if (!state) throw new Error("resolveForm is called on a closed form");
  state.resolve(value);
}

export function cancelForm<Result>(state: AwaitedForm<Result>): void {
  if (!state) throw new Error("cancelForm is called on a closed form");
  state.reject(new UserCancelDialogueError());
}
