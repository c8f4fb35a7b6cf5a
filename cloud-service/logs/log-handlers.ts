/*
 * Connects the session log operations to `logs`, handing each call its session along with the
 * request. `satisfies` checks the names and signatures against `Handlers` without widening the
 * returned type.
 */
import type { Handlers } from "../server/handlers.ts";
import type { ServiceParts } from "../service-parts.ts";

/** What the service does for the operations of session logs. */
export function makeLogHandlers({ logs }: ServiceParts) {
  return {
    startLogUpload: (body, session) => logs.start(session, body),
    presignLogParts: (body, session) => logs.presignParts(session, body),
    completeLogUpload: (body, session) => logs.complete(session, body),
    // Wraps the bare address in an object.
    getLogDownloadUrl: ({ id }, session) => ({ url: logs.presignDownload(session, id) }),
    updateLogBookmarks: (body, session) => logs.updateBookmarks(session, body),
  } satisfies Partial<Handlers>;
}
