import { generateScript, setCommandExecuted } from "#shared/actions/entities.ts";
import { serveRequests, type Workflow } from "#shared/actions/requests.ts";
import { HttpError } from "#shared/errors.ts";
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
function toFailure(error: unknown): { status?: number; message: string } {
  if (!(error instanceof HttpError)) return { message: String(Object(error).message) };
  const { status, statusText, responseJSON } = error;
  if (HttpError.networkError(error)) return { status, message: "The service cannot be reached." };
  const { detail } = Object(responseJSON);
  return { status, message: typeof detail === "string" ? detail : statusText };
}
