import assert from "node:assert/strict";
import { test } from "node:test";
import { setImmediate } from "node:timers/promises";
import { runSaga } from "redux-saga";
import { Connection } from "#shared/connecting/connection.ts";
import { rootReducer } from "#shared/state/root-reducer.ts";
import { useTestEnvironment } from "#testing/environment.ts";

Object.assign(globalThis, { location: new URL("http://localhost/?type=primary&id=3") });
const { reconnectTerminals } = await import("./reconnect-terminals.ts");

test("terminals with the same login wait for what becomes of the first one", async (t) => {
  useTestEnvironment(t);
  for (const isRefused of [true, false]) {
    const verdict = Promise.withResolvers<boolean>();
    const controllerOf = (id: string, address: string) => ({
      connection: new Connection({
        protocol: "ssh",
        host: { address, ssh_config: { identity: { username: "ada" } } },
      }),
      mediator: { id, printNotice: async () => {} },
      untilJudged: () => verdict.promise,
    });
    const controllers = [
      controllerOf("first", "web"),
      controllerOf("second", "web"),
      controllerOf("other", "db"),
    ];
    const controllerMap = new Map(controllers.map((each) => [each.mediator.id, each]));
    const reconnected: string[] = [];
    const dispatch = ({ type, payload }: { type: string; payload: { terminalId: string } }) => {
      if (type === "RECONNECT_TERMINAL") reconnected.push(payload.terminalId);
    };
    const state = rootReducer(undefined, { type: "" });
    runSaga(
      { dispatch: dispatch as never, getState: () => state },
      reconnectTerminals,
      controllerMap as never,
      [...controllerMap.keys()],
      "Test",
    );
    await setImmediate();
    assert.deepEqual(reconnected, ["first", "other"]);
    verdict.resolve(isRefused);
    await setImmediate();
    assert.deepEqual(reconnected.slice(2), isRefused ? [] : ["second"]);
  }
});
