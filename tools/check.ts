// Everything that must hold before a change lands: types, style and the tests. Paths given after
// "npm test --" limit the tests to the files and folders they name.
import { spawnSync } from "node:child_process";
import { globSync, mkdtempSync, rmSync } from "node:fs";
import { availableParallelism, tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { getCompletionFolder } from "../main-process/completion-data/completion-folder.ts";
import { getPagesFolder } from "../main-process/pages-folder.ts";
import { bundleProcesses } from "../main-process/process-scripts.ts";

const root = join(import.meta.dirname, "..");
// The user's own shell files must neither slow the shells of the tests down nor suffer when these are killed.
const home = mkdtempSync(join(tmpdir(), "v-home-"));
process.env.HOME = home;
process.on("exit", () => rmSync(home, { recursive: true, force: true, maxRetries: 5 }));

const run = (...args: string[]) =>
  spawnSync(process.execPath, args, { cwd: root, stdio: "inherit" }).status === 0;
const packageFile = (path: string) => join(root, "node_modules", path);

const asked = process.argv.slice(2);
const places = asked.length > 0 ? asked : ["*/"];
const tests = places.flatMap((place) =>
  place.endsWith(".test.ts")
    ? place
    : globSync(join(place, "**/*.test.ts"), {
        cwd: root,
        exclude: (name) => /node_modules|dist/.test(name),
      }),
);

// Without a file, Node's test runner would take every test that it finds.
if (tests.length === 0) {
  console.error(`No tests lie in ${places.join(", ")}`);
  process.exit(1);
}

const typesHold = run(packageFile("typescript/bin/tsc"), "-p", root);
const styleHolds = run(packageFile("@biomejs/biome/bin/biome"), "check", "--error-on-warnings", ".");
// Build these first, or every test that starts the program would build them at once. The tests report any failure.
await Promise.allSettled([getPagesFolder(), getCompletionFolder(), bundleProcesses()]);
// Compiling the sources takes much of a test file's time, and most files load the same ones.
process.env.NODE_COMPILE_CACHE ??= join(root, "dist/compile-cache");
process.env.NODE_OPTIONS = [
  process.env.NODE_OPTIONS,
  `--import=${pathToFileURL(join(root, "testing/quick-passwords.preload.ts"))}`,
]
  .filter(Boolean)
  .join(" ");
// A test of the program runs a dozen processes, so one file for each core would only make all of them slow.
const concurrency = `--test-concurrency=${Math.ceil(availableParallelism() / 2)}`;
// A test that hangs costs five minutes, not the whole run, whatever it may still wait for.
const limits = ["--test-timeout=300000", "--test-force-exit"];
const testsPass = run("--test", concurrency, ...limits, "--test-reporter=spec", ...tests);
process.exit(typesHold && styleHolds && testsPass ? 0 : 1);
