import { generateScript, setCommandExecuted } from "#shared/actions/entities.ts";
import { serveRequests, type Workflow } from "#shared/actions/requests.ts";
import { HttpError } from "#shared/errors.ts";
import { type Failure, failureOf, refusalOf } from "#shared/failure.ts";
import type { ApiFacade } from "../account/api-facade.ts";

/** Passes the requests for generated commands on to the cloud service. */
export function* serveShellAssistRequests({ api }: Pick<ApiFacade, "api">): Workflow {
  yield* serveRequests(
    generateScript,
    async (request) => {
      const answer = await api.getShellAssistAnswer(request);
      if (!answer?.result) throw new HttpError({ status: 204, statusText: "Empty response" });
      return answer;
    },
    toFailure,
  );
  yield* serveRequests(setCommandExecuted, async ({ id }) => void (await api.markAsExecuted(id)), toFailure);
}

/** The message is shown to the user, so the service's own words come first. */
function toFailure(error: unknown): Partial<Failure> {
  const { status, message } = failureOf(error);
  if (HttpError.networkError(error)) return { status, message: "The service cannot be reached." };
  return { status, message: refusalOf(error, "detail") ?? message };
}
