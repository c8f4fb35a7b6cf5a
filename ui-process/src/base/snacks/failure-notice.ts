import { put } from "typed-redux-saga";
import type { WorkflowRunner } from "#shared/actions/requests.ts";
import { UNEXPLAINED } from "#shared/failure.ts";
import { addLocalSnackNotification } from "#shared/state/snacks.ts";

const NOTICE_MS = 10_000;

/** The action that tells the user, in this window, that something they asked for did not happen. */
export const failureNotice = (title: string, message: string) =>
  addLocalSnackNotification({
    id: crypto.randomUUID(),
    createdAt: new Date(),
    timer: NOTICE_MS,
    variant: "alert",
    title,
    message,
  });

/** Resolves to the request's answer, or to undefined after a notice with this title has reported its failure. */
export async function noticingFailure<Answer>(
  runner: WorkflowRunner,
  title: string,
  request: Promise<Answer>,
): Promise<Answer | undefined> {
  try {
    return await request;
  } catch {
    runner.run(function* () {
      yield* put(failureNotice(title, UNEXPLAINED));
    });
    return undefined;
  }
}
