import type { WebSocket } from "ws";
import { z } from "zod";
import { operations } from "#shared/cloud/operations.ts";
import type { PushBody } from "#shared/cloud/records.ts";
import type { Session, Sessions } from "../accounts/sessions.ts";
import type { Records } from "../sync/records.ts";
import type { NextAnswers } from "./next-answers.ts";
import { Refused } from "./refused.ts";
import { check, requireSession } from "./request-server.ts";

const message = z.object({ action: z.string(), request_id: z.string(), payload: z.looseObject({}) });

/** The same push as over REST, on a socket that first says who it is. */
export function serveSyncSocket(
  socket: WebSocket,
  { records, sessions }: { records: Records; sessions: Sessions },
  nextAnswers: NextAnswers,
): void {
  let session: Session | undefined;
  socket.on("message", (data) => {
    let request_id: string | undefined;
    try {
      const { action, payload, ...rest } = message.parse(JSON.parse(String(data)));
      request_id = rest.request_id;
      if (action === "login") {
        session = requireSession(sessions, String(payload.authorization));
        socket.send(JSON.stringify({ action: "login", request_id }));
      } else if (action === "sync_diff" && session) {
        const next = nextAnswers.take("sync-socket");
        if (next === "silence") return;
        if (typeof next === "number") throw new Refused(next, "Refused.");
        const answer = records.push(session, check(operations.sync, payload) as PushBody);
        if (next === "lost") return socket.terminate();
        const head = JSON.stringify({ action: "sync_diff", request_id }).slice(0, -1);
        socket.send(`${head},"payload":${answer.text}}`);
      }
    } catch (error) {
      const refusal = error instanceof Refused ? error : new Refused(500, "Something went wrong.");
      if (refusal !== error) console.error("A push over the sync socket has failed:", error);
      socket.send(JSON.stringify({ ...refusal.body, status: refusal.status, request_id }));
    }
  });
}
