/*
 * Answers log-ins and record pushes on one client socket. Each frame is parsed, its session is
 * checked again with the authorization remembered from the log-in, and only then is it acted on.
 * Whatever is thrown on the way reaches the second callback as a status and body, which goes out
 * under the id of the request at hand.
 */
import { z } from "zod";
import { operations } from "#shared/cloud/operations.ts";
import type { Sessions } from "../accounts/sessions.ts";
import type { Records } from "../sync/records.ts";
import type { ClientSocket } from "../web/client-socket.ts";
import { Refused } from "../web/refused.ts";
import type { NextAnswers } from "./next-answers.ts";
import { requireSession } from "./request-server.ts";

const message = z.object({ action: z.string(), request_id: z.string(), payload: z.looseObject({}) });

/** The same push as over REST, on a socket that authenticates first. */
export function serveSyncSocket(
  client: ClientSocket,
  { records, sessions }: { records: Records; sessions: Sessions },
  nextAnswers: NextAnswers,
): void {
  let authorization: string | undefined;
  let request_id: string | undefined;
  client.onFrame(
    (frame) => {
      const { action, payload, ...rest } = message.parse(frame);
      // Kept outside the handler, because the refusal callback below needs it too.
      request_id = rest.request_id;
      if (action === "login") authorization = z.string().parse(payload.authorization);
      // For every message: the session may have ended since the log-in.
      const session = requireSession(sessions, authorization);
      if (action === "login") {
        client.admit();
        client.send({ action: "login", request_id });
      } else if (action === "sync_diff") {
        // A prepared outcome can replace the normal one: "silence" stops before anything is
        // pushed, and a number is refused with that status.
        const next = nextAnswers.take("sync-socket");
        if (next === "silence") return;
        if (typeof next === "number") throw new Refused(next, "Refused.");
        const answer = records.push(session, operations.sync.body.parse(payload));
        // The push has been carried out by now; only its answer is lost, so the client cannot tell
        // whether its records arrived.
        if (next === "lost") return client.socket.terminate();
        // `answer.text` is JSON already and is spliced in without parsing it again. Cutting the
        // last brace leaves `{"action":"sync_diff","request_id":"7"`, to which the payload and a
        // new closing brace are added.
        const head = JSON.stringify({ action: "sync_diff", request_id }).slice(0, -1);
        client.socket.send(`${head},"payload":${answer.text}}`);
      }
    },
    ({ status, body }) => {
      client.send({ ...body, status, request_id });
      if (status === 401) client.socket.close();
    },
  );
}
