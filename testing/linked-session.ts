import type { TestContext } from "node:test";
import { answer } from "./connection-flow.ts";
import { startProgram } from "./program.ts";
import { makeTestUser, startSshd } from "./sshd.ts";
import { untilConnected } from "./terminal-tabs.ts";

/** Starts the program by a link to a server of its own, and logs in there with a password. Needs root. */
export async function startLinkedSession(t: TestContext, options: Parameters<typeof startProgram>[1] = {}) {
  const user = makeTestUser(t);
  const sshd = await startSshd(t);
  const program = await startProgram(t, {
    ...options,
    args: [`ssh://${user.name}@127.0.0.1:${sshd.port}`],
  });
  const page = await program.window(3);
  await answer(page, /can not be established/);
  await answer(page, "Password", user.password);
  await untilConnected(page);
  return { user, sshd, program, page };
}
