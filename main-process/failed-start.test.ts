import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import { cpSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { temporaryFolder } from "#testing/temporary-folder.ts";

test("where the browser cannot start, the program says why and what to do, in one line", (t) => {
  const failWith = (complaint: string) => {
    const browser = join(temporaryFolder(t), "browser");
    const stackTrace = "seq -f '#%g 0x55d0c0de (chromium+0x1234567)' 100";
    writeFileSync(browser, `#!/bin/sh\n{ echo '${complaint}'; ${stackTrace}; } >&2\nexit 133\n`, {
      mode: 0o755,
    });
    return browser;
  };
  const withoutSandbox = failWith(
    "[1:1:FATAL:zygote_host_impl_linux.cc(128)] No usable sandbox! Update your kernel.",
  );
  const snap = failWith(
    "[1:1:ERROR:process_singleton_posix.cc(353)] Failed to create /home/ada/.config/Vellmar/browser/SingletonLock: Permission denied (13)",
  );

  const cases: [env: NodeJS.ProcessEnv, sentence: RegExp][] = [
    [{}, /no screen.*DISPLAY/],
    [{ VELLMAR_BROWSER: withoutSandbox }, /sandbox: install the package "chromium-sandbox"/],
    [{ VELLMAR_BROWSER: snap }, /snap .* install Chrome or Edge, .*--user-data-dir/],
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
        timeout: 300_000,
      },
    );
    assert.equal(status, 1);
    assert.match(stderr, sentence);
    assert.equal(stderr.trim().split("\n").length, 1, stderr);
  }
});

test("the program runs from a folder of any name, or says that it cannot", (t) => {
  const root = join(import.meta.dirname, "..");
  const copyTo = (name: string, ...parts: string[]) => {
    const folder = join(temporaryFolder(t), name);
    for (const part of parts) cpSync(join(root, part), join(folder, part), { recursive: true });
    return folder;
  };
  const refused = spawnSync(process.execPath, [join(copyTo("C#", "start.mjs", "tools"), "start.mjs")]);
  assert.match(String(refused.stderr), /move it to a folder without "#"/);

  const folder = copyTo("100% mine", "main-process", "native", "shared", "package.json");
  symlinkSync(join(root, "node_modules"), join(folder, "node_modules"));
  writeFileSync(
    join(folder, "main-process/start.ts"),
    'export function start() { console.log("All is loaded"); process.exit(); }',
  );
  // This browser ends with the program.
  writeFileSync(join(folder, "browser"), "#!/bin/sh\nexec cat <&3\n", { mode: 0o755 });
  const { stdout, stderr } = spawnSync(
    process.execPath,
    [join(folder, "main-process/main.ts"), `--user-data-dir=${folder}/data`],
    { env: { ...process.env, VELLMAR_BROWSER: join(folder, "browser") }, encoding: "utf8" },
  );
  assert.match(stdout, /All is loaded/, stderr);
});
