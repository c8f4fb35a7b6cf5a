import assert from "node:assert/strict";
import { test } from "node:test";
import { Connection } from "#shared/connecting/connection.ts";
import { LocalStorage } from "#shared/device-settings/local-storage.ts";
import { useTestEnvironment } from "#testing/environment.ts";
import type { ConnectionFlowRequest } from "./connection-flow-requests.ts";
import { settleHostKey } from "./settle-host-key.ts";

test("a fingerprint from before known hosts were records admits only its own key, at its own address", (t) => {
  useTestEnvironment(t);
  LocalStorage.setAllKnownHosts({ "[web]:2222": "trusted" });
  const settle = (port: number, fingerprint: string) => {
    const answers: boolean[] = [];
    const callback = (isAccepted: boolean) => answers.push(isAccepted);
    const data = { config: { host: "web", port }, fingerprint, pubKey: "ssh-ed25519 AAAA", callback };
    const context = { connection: new Connection({ protocol: "ssh" }), canEditHost: true, dispatch() {} };
    const { isSettled } = settleHostKey({ data } as unknown as ConnectionFlowRequest, context);
    return [isSettled, ...answers];
  };
  assert.deepEqual([settle(2222, "another"), settle(22, "trusted")], [[false], [false]]);
  assert.deepEqual(settle(2222, "trusted"), [true, true]);
});
