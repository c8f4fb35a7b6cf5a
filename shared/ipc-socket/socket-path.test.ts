/*
 * Checks where the sockets go and how long their paths may be. One test drives the length check
 * with paths built to an exact byte count, the other selects the folder for different environments
 * and looks at the form of the ids. No socket is opened.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { useTestEnvironment } from "#testing/environment.ts";
import type { EnvironmentInfo } from "../environment/environment.ts";
import { assertSocketPathFits, makeSocketId, selectSocketRoot } from "./socket-path.ts";

test("a path that is too long for the system is refused, counted in bytes", () => {
  const fits = (platform: string, path: string) => {
    try {
      assertSocketPathFits(path, platform);
      return true;
    } catch (error) {
      assert.match(
        (error as Error).message,
        new RegExp(`^IPC socket path is ${Buffer.byteLength(path)} bytes, `),
      );
      return false;
    }
  };
  // Each "é" takes two bytes in UTF-8, so the path for 105 bytes has only 101 characters; a limit
  // of 104 that counted characters would accept it.
  const ofBytes = (count: number) => "é".repeat(4) + "x".repeat(count - 8);
  assert.deepEqual([fits("darwin", ofBytes(104)), fits("darwin", ofBytes(105))], [true, false]);
  assert.deepEqual([fits("linux", ofBytes(108)), fits("linux", ofBytes(109))], [true, false]);
  assert.ok(fits("win32", ofBytes(300)));
});

test("sockets are in the user data folder, or in the home folder inside the macOS sandbox", (t) => {
  // This home path already ends in a slash and "/data" does not, so both cases show exactly one
  // slash at the end.
  const { userDataPath, ...environment } = useTestEnvironment(t, { homePath: "/home/ana/" });
  const rootOf = (changes: object) =>
    selectSocketRoot({ ...environment, userDataPath: "/data", ...changes } as EnvironmentInfo);
  assert.equal(rootOf({}), "/data/");
  assert.equal(rootOf({ platform: "mac", isMacosSandbox: true }), "/home/ana/");
  assert.equal(rootOf({ platform: "mac", isMacosSandbox: false }), "/data/");
  assert.match(makeSocketId(), /^[0-9a-f]{12}$/);
  assert.notEqual(makeSocketId(), makeSocketId());
});
