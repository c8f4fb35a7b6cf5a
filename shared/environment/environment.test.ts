/*
 * Follows the environment record from its collection to its use in a child process. The collector
 * gets its facts about the app and the machine as arguments, so the tests can imitate
 * installations by changing a few of them. The collected part is then packed into a process
 * argument, read back and checked against the schema, and each process derives the remaining
 * members itself. Further tests cover the caching of the record and the comparison of system
 * versions.
 */
import assert from "node:assert/strict";
import { type TestContext, test } from "node:test";
import { brotliCompressSync } from "node:zlib";
import { useTestEnvironment } from "#testing/environment.ts";
import type { CrashReport } from "../logger/crash-reporting.ts";
import { crashReporting } from "../logger/logger.ts";
import {
  type AppFacts,
  collectInfoAboutEnvironment,
  type Machine,
  thisMachine,
} from "../node/collect-environment.ts";
import {
  ENVIRONMENT_ARGUMENT_FULL_PREFIX,
  environmentArgument,
  getEnvironment,
  getEnvironmentInfoFromProcessArgument,
  provideEnvironment,
} from "./environment.ts";
import { type CollectedEnvironment, inferDetailsAboutEnv } from "./environment-info.ts";

const app: AppFacts = {
  isReady: true,
  appPath: "/opt/app",
  userDataPath: "/home/ana/.config/Vellmar",
  downloadsPath: "/home/ana/Downloads",
  version: "10.4.1",
  locale: "en-US",
  isPackaged: true,
};

/**
 * Starts from the real machine but empties its environment variables, so that the shell or
 * packaging of whoever runs the tests doesn't affect the results. The changes come last and win.
 */
const machine = (changes: Partial<Machine>): Machine => ({
  ...thisMachine,
  env: {},
  exePath: "/usr/bin/x",
  ...changes,
});

/**
 * Reports are collected until the test ends, when the function returned by start undoes it. Call
 * this before the code that may report.
 */
function collectReports(test: TestContext): CrashReport[] {
  const reports: CrashReport[] = [];
  test.after(crashReporting.start((report) => void reports.push(report)));
  return reports;
}

test("a child process reads what main has collected, and works out the rest itself", (t) => {
  const environment = useTestEnvironment(t);
  const collected = getEnvironmentInfoFromProcessArgument(["node", environmentArgument(environment)]);
  // Both members are derived, so they must not travel in the argument.
  assert.ok(!("isProduction" in collected) && !("knownHostsPath" in collected));
  // Compared as JSON because the version checks are functions, made anew for each record, and
  // JSON.stringify leaves them out.
  assert.equal(JSON.stringify(inferDetailsAboutEnv(collected)), JSON.stringify(environment));
});

test("a missing, empty or malformed argument is refused; an invalid record is only tolerated in production", (t) => {
  assert.throws(() => getEnvironmentInfoFromProcessArgument(["node"]), /--vellmar-environment not found/);
  assert.throws(
    () => getEnvironmentInfoFromProcessArgument([ENVIRONMENT_ARGUMENT_FULL_PREFIX]),
    /--vellmar-environment's value is empty/,
  );
  const reports = collectReports(t);
  // Packs a changed record by hand, as base64 of Brotli-compressed JSON, so that it can hold
  // values which the schema rejects.
  const read = (changes: object) => {
    const text = JSON.stringify({ ...useTestEnvironment(t), ...changes });
    const value = brotliCompressSync(text).toString("base64");
    return getEnvironmentInfoFromProcessArgument([ENVIRONMENT_ARGUMENT_FULL_PREFIX + value]);
  };
  // "Website" is an install source on Windows and macOS, but not on Linux. With isDev the mismatch
  // throws; without it the record is returned as it came, and the mismatch is reported, which
  // makes the one report counted below.
  assert.throws(() => read({ installSource: "Website", isDev: true }));
  assert.equal(read({ installSource: "Website", isDev: false }).installSource, "Website");
  assert.equal(reports.length, 1);
});

test("the record is made once, and again only after it failed", () => {
  let attempts = 0;
  provideEnvironment(() => {
    // The first call throws and the second succeeds. The remaining getEnvironment call must return
    // the same object without coming here, so attempts ends at 2.
    if (attempts++ === 0) throw new Error("not yet");
    return collectInfoAboutEnvironment(app);
  });
  assert.throws(getEnvironment, /not yet/);
  assert.equal(getEnvironment(), getEnvironment());
  assert.equal(attempts, 2);
});

test("Linux: where the program comes from, and which shell is the user's", (t) => {
  collectReports(t);
  const flatpak = { FLATPAK_ID: "com.vellmar", VELLMAR_OFFICIAL_FLATPAK: "1" };
  const fail = () => {
    throw new Error("timed out");
  };
  // Each case pairs changes to the machine with the members they must lead to. FLATPAK_ID
  // outweighs a path under /snap. In the official Flatpak the shell comes from the output of a
  // command, without its line break; if that is empty or the command fails, SHELL is next, and
  // then /bin/bash.
  const cases: [
    Partial<Machine>,
    Partial<CollectedEnvironment & { isOfficialFlatpak: boolean; shellPath: string }>,
  ][] = [
    [{}, { installSource: "Custom Linux Distribution", shellPath: "/bin/bash" }],
    [
      { exePath: "/snap/v/x", env: { SHELL: "/bin/zsh" } },
      { installSource: "Snapcraft", shellPath: "/bin/zsh" },
    ],
    [{ exePath: "/opt/v/x" }, { installSource: "Debian Package" }],
    [
      { exePath: "/snap/v/x", env: { FLATPAK_ID: "x" } },
      { installSource: "Flatpak", isOfficialFlatpak: false },
    ],
    [
      { env: flatpak, run: () => "/usr/bin/fish\n" },
      { isOfficialFlatpak: true, shellPath: "/usr/bin/fish" },
    ],
    [{ env: { ...flatpak, SHELL: "" }, run: () => "" }, { shellPath: "/bin/bash" }],
    [{ env: { ...flatpak, SHELL: "/bin/sh" }, run: fail }, { shellPath: "/bin/sh" }],
  ];
  for (const [changes, expected] of cases) {
    const collected = collectInfoAboutEnvironment(app, machine(changes));
    // Laying the expected members over the record changes nothing only if they were already equal,
    // so members that a case doesn't name are not checked.
    assert.deepEqual({ ...collected, ...expected }, collected);
  }
  assert.throws(() => collectInfoAboutEnvironment(app, machine({ platform: "aix" })), /Unsupported platform/);
  assert.throws(() => collectInfoAboutEnvironment({ ...app, isReady: false }), /Invariant failed/);
});

test("system version checks only apply to their own platform", () => {
  const collected = collectInfoAboutEnvironment(app, machine({}));
  // Returns the Windows check first and the macOS check second, both for the same platform and
  // version.
  const passes = (platform: string, osVersion: string) => {
    const environment = inferDetailsAboutEnv({ ...collected, platform, osVersion } as CollectedEnvironment);
    return [
      environment.isWindowsAndAtLeastVersion(({ may2019Update }) => may2019Update),
      environment.isMacAndAtLeastVersion(({ mojave }) => mojave),
    ];
  };
  assert.deepEqual(passes("win", "10.0.18362"), [true, false]);
  // Major and minor are equal, so the build decides: 17763 is below 18362.
  assert.deepEqual(passes("win", "10.0.17763"), [false, false]);
  assert.deepEqual(passes("mac", "18.7.0"), [false, true]);
  assert.deepEqual(passes("mac", "17.7.0"), [false, false]);
  // A version without digits can't be read and counts as too old.
  assert.deepEqual(passes("mac", "unknown"), [false, false]);
  // 19.0.0 is above both thresholds, so only the platform can make these checks fail.
  assert.deepEqual(passes("linux", "19.0.0"), [false, false]);
});
