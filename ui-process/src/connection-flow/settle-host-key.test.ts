import assert from "node:assert/strict";
import { test } from "node:test";
import { Connection } from "#shared/connecting/connection.ts";
import { LocalStorage } from "#shared/device-settings/local-storage.ts";
import { useTestEnvironment } from "#testing/environment.ts";
import { type HostKeyQuestion, settleHostKey } from "./settle-host-key.ts";

test("a fingerprint from before known hosts were records admits only its own key, at its own address", (t) => {
  useTestEnvironment(t);
  LocalStorage.setAllKnownHosts({ "[web]:2222": "trusted" });
  const settle = (port: number, fingerprint: string) => {
    const answers: boolean[] = [];
    const callback = (isAccepted: boolean) => answers.push(isAccepted);
    const data: HostKeyQuestion = {
      config: { host: "web", port },
      checkResult: "notfound",
      fingerprint,
      pubKey: "ssh-ed25519 AAAA",
      keyType: "ssh-ed25519",
      callback,
    };
    const context = { connection: new Connection({ protocol: "ssh" }), canEditHost: true, dispatch() {} };
    const outcome = settleHostKey(data, context);
    return [outcome !== undefined, ...answers];
  };
  assert.deepEqual([settle(2222, "another"), settle(22, "trusted")], [[false], [false]]);
  assert.deepEqual(settle(2222, "trusted"), [true, true]);
});
