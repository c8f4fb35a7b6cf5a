import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { temporaryFolder } from "#testing/temporary-folder.ts";

test("where the browser cannot start, the program says why and what to do, in one line", (t) => {
  const withoutSandbox = join(temporaryFolder(t), "browser");
  const complaint = "[1:1:FATAL:zygote_host_impl_linux.cc(128)] No usable sandbox! Update your kernel.";
  const stackTrace = "seq -f '#%g 0x55d0c0de (chromium+0x1234567)' 100";
  writeFileSync(withoutSandbox, `#!/bin/sh\n{ echo '${complaint}'; ${stackTrace}; } >&2\nexit 133\n`, {
    mode: 0o755,
  });

  const cases: [env: NodeJS.ProcessEnv, sentence: RegExp][] = [
    [{}, /no screen.*DISPLAY/],
    [{ VELLMAR_BROWSER: withoutSandbox }, /sandbox: install the package "chromium-sandbox"/],
    [{ VELLMAR_BROWSER: "/no/such/browser" }, /ENOENT.*VELLMAR_BROWSER/],
    [{ VELLMAR_BROWSER: "/bin/true" }, /earlier start .* end it/],
    [{ PATH: "" }, /No browser was found.*install Chromium/],
  ];
  const { DISPLAY, WAYLAND_DISPLAY, XDG_SESSION_TYPE, ...withoutScreen } = process.env;
  for (const [env, sentence] of cases) {
    const { status, stderr } = spawnSync(
      process.execPath,
      [join(import.meta.dirname, "main.ts"), `--user-data-dir=${temporaryFolder(t)}`],
      {
        env: { ...withoutScreen, DBUS_SESSION_BUS_ADDRESS: "disabled:", ...env },
        encoding: "utf8",
        timeout: 60_000,
      },
    );
    assert.equal(status, 1);
    assert.match(stderr, sentence);
    assert.equal(stderr.trim().split("\n").length, 1, stderr);
  }
});
