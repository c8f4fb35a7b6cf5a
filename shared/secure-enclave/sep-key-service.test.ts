import assert from "node:assert/strict";
import { test } from "node:test";
import { type CollectedEnvironment, provideEnvironment } from "../environment/environment.ts";
import { SepKeyService } from "./sep-key-service.ts";

test("only a Mac asks for an enclave, and only once", async () => {
  const asked: string[] = [];
  const service = new SepKeyService({
    async handle(operation) {
      asked.push(operation);
      return true;
    },
  });
  const paths = {
    appPath: "/app",
    homePath: "/home",
    userDataPath: "/data",
    osVersion: "23.0.0",
    osInfo: "",
  };
  const runOn = (platform: string) =>
    provideEnvironment(() => ({ ...paths, platform, shellPath: "/bin/sh" }) as CollectedEnvironment);

  runOn("linux");
  assert.deepEqual([await service.isAvailable(), await service.isAvailable("SHALLOW_CHECK")], [false, false]);
  runOn("mac");
  assert.equal(await service.isAvailable("SHALLOW_CHECK"), false, "nobody has looked yet");
  assert.deepEqual(asked, []);
  assert.deepEqual([await service.isAvailable(), await service.isAvailable()], [true, true]);
  assert.equal(await service.isAvailable("SHALLOW_CHECK"), true);
  assert.deepEqual(asked, ["CHECK_SUPPORTED"]);
});
