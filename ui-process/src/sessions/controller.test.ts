import assert from "node:assert/strict";
import { test } from "node:test";
import { startProgram } from "#testing/program.ts";
import { untilConnected, untilUserIsKnown } from "#testing/terminal-tabs.ts";

test("what a snippet has printed stays after its session, and can be closed or run again at once", async (t) => {
  const program = await startProgram(t);
  const page = await program.window(3);
  await untilUserIsKnown(page);
  await page.keyboard.press("Control+L");
  await untilConnected(page);
  const outcome = await page.evaluate(async () => {
    const [known] = singletonsForUi.controllerMap.values();
    const Connection = known!.connection.constructor as new (fields: object) => object;
    const add = (connection: object) => {
      const payload = { id: "snippet", connection, connectionOrigin: "Run Snippet" };
      const meta = { scope: "local" };
      storeForUi.store.dispatch({ type: "ADD_CONNECTION_CONTROLLER", payload, meta } as never);
    };
    let added = 0;
    singletonsForUi.controllerMap.onAdded.subscribe(() => added++);
    // The second one asks for what the first is about to make.
    add(new Connection({ protocol: "local" }));
    add(new Connection({ protocol: "local" }));
    while (added === 0) await new Promise((resolve) => setTimeout(resolve, 20));
    const controller = singletonsForUi.controllerMap.get("snippet")!;
    const { mediator } = controller;
    const ready = () => new Promise<void>((resolve) => mediator.onShellReady.subscribe(() => resolve()));
    const runSnippet = async () => {
      mediator.execSnippet("echo $((40+2)); exit");
      while (mediator.currentConnection?.protocol !== "session-log") {
        await new Promise((resolve) => setTimeout(resolve, 20));
      }
    };
    if (!mediator.isShellReady) await ready();
    await runSnippet();
    const secondReady = ready();
    await controller.attempt.startOver();
    await secondReady;
    await runSnippet();
    await mediator.disconnect();
    await mediator.terminalApi.write("");
    const { active } = mediator.terminalApi.terminal.buffer;
    const lines = Array.from({ length: active.length }, (_, row) =>
      active.getLine(row)!.translateToString(true),
    );
    return {
      added,
      answers: lines.filter((line) => line === "42").length,
      connection: mediator.currentConnection,
    };
  });
  assert.deepEqual(outcome, { added: 1, answers: 2, connection: undefined });
});
