import assert from "node:assert/strict";
import { existsSync } from "node:fs";
import { test } from "node:test";
import type { EnvironmentInfo } from "#shared/environment/environment.ts";
import { useTestEnvironment } from "#testing/environment.ts";
import { detectUnixShells, detectWindowsShellList } from "./detect-shells.ts";

test("the detected shells are those that this machine lists", async (t) => {
  useTestEnvironment(t);
  const shells = await detectUnixShells();
  assert.ok(shells.includes("/bin/bash"));
  assert.ok(shells.every((path) => path.startsWith("/")));
  assert.ok(existsSync(shells[0]!));
});

test("on Windows, only shells that are there are offered", async () => {
  const windows = (isNew: boolean) =>
    ({
      platform: "win",
      powershellPath: "W\\powershell.exe",
      cmdPath: "W\\cmd.exe",
      system32Path: "W",
      programFilesPath: "P",
      localAppDataPath: "L",
      isWindowsAndAtLeastVersion: () => isNew,
    }) as unknown as EnvironmentInfo;
  const usable = ["W\\powershell.exe", "W\\wsl.exe", "W\\bash.exe", "L\\Programs\\Git\\bin\\bash.exe"];
  const validate = async (path: string) => (usable.includes(path) ? path : null);
  const [powershell, wsl, bash, git] = usable;
  assert.deepEqual(await detectWindowsShellList(windows(true), validate), [powershell, wsl, git]);
  assert.deepEqual(await detectWindowsShellList(windows(false), validate), [powershell, bash, git]);
  usable.push("P\\Git\\bin\\bash.exe");
  assert.equal((await detectWindowsShellList(windows(true), validate)).at(-1), "P\\Git\\bin\\bash.exe");
});
