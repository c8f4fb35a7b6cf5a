/*
 * Checks the detection of a host's system in two ways: sample texts go straight through the two
 * parsers, and the generated scripts are run in real shells with their output parsed. The second
 * test needs a Linux machine with sh, bash, zsh and fish installed, since a missing shell makes
 * `execFileSync` throw.
 */
import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { test } from "node:test";
import { getDetectOSScriptByShellType, getOsFromSoftwareVersion, parseOS } from "./host-os.ts";

test("detects a host's operating system from its output", () => {
  const lines: [string, string | null][] = [
    ["SSH-2.0-OpenSSH_8.9p1 Ubuntu-3", "ubuntu"],
    ["SSH-2.0-OpenSSH_for_Windows_8.1", "windows"],
    ["SSH-2.0-dropbear", null],
  ];
  for (const [line, os] of lines) assert.equal(getOsFromSoftwareVersion(line), os, line);

  const outputs: [string, string | null][] = [
    ["Darwin\n", "osx"],
    ["FreeBSD", "freebsd"],
    ['"PRETTY_NAME="Ubuntu 24.04 LTS" NAME="Ubuntu" ID=ubuntu"', "ubuntu"],
    ['PRETTY_NAME="Fedora Linux 40"\nNAME="Fedora Linux"\nVERSION="40"\n', "fedora"],
    ['"NAME="Red Hat Enterprise Linux" VERSION="9.4""', "redhat"],
    ["MikroTik\r\n", "routeros"],
    ["MSYS_NT-10.0-19045", "windows"],
    ["% Invalid input", null],
  ];
  for (const [output, os] of outputs) assert.equal(parseOS(output), os, output);
});

test("each shell runs the script that is meant for it", () => {
  // The `m` flag with `^` skips `VERSION_ID`, and the optional quote lets both `ID=debian` and
  // `ID="debian"` yield "debian".
  const [, id] = /^ID="?(\w+)/m.exec(readFileSync("/etc/os-release", "utf8"))!;
  for (const name of ["sh", "bash", "zsh", "fish"]) {
    const script = getDetectOSScriptByShellType({ name, echoSupported: true });
    assert.equal(parseOS(execFileSync(name, ["-c", script], { encoding: "utf8" })), id, name);
  }
});
