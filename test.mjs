// Everything that must hold before a change lands: types, style and the tests. Paths given after
// "npm test --" limit the tests to the files and folders they name.
import { spawnSync } from "node:child_process";
import { globSync, statSync } from "node:fs";
import { join } from "node:path";
import { installPackages, installSystemPackages, isOnPath } from "./tools/set-up.mjs";

/** What the tests start, by command, and the Debian package that brings it. */
const testPrograms = {
  chromium: "chromium",
  Xvfb: "xvfb",
  sshd: "openssh-server",
  zsh: "zsh",
  fish: "fish",
  openssl: "openssl",
  "gnome-keyring-daemon": "gnome-keyring",
  tcsh: "tcsh",
  "mosh-client": "mosh",
  socat: "socat",
  telnetd: "inetutils-telnetd",
};

const runtime = installPackages();
installSystemPackages(
  Object.entries(testPrograms).flatMap(([command, name]) => (isOnPath(command) ? [] : [name])),
);

const root = import.meta.dirname;
const run = (...args) => spawnSync(runtime, args, { cwd: root, stdio: "inherit" }).status === 0;
const packageFile = (path) => join(root, "node_modules", path);

const asked = process.argv.slice(2);
const places = asked.length > 0 ? asked : ["*/"];
const tests = places.flatMap((place) => {
  if (/\.test\.tsx?$/.test(place) && statSync(place).isFile()) return place;
  return globSync(join(place, "**/*.test.ts"), {
    cwd: root,
    exclude: (name) => /node_modules|dist/.test(name),
  });
});

const typesHold = run(packageFile("typescript/bin/tsc"), "-p", root);
const styleHolds = run(packageFile("@biomejs/biome/bin/biome"), "check", "--error-on-warnings", ".");
const testsPass = run("--test", "--test-reporter=spec", ...tests);
process.exit(typesHold && styleHolds && testsPass ? 0 : 1);
