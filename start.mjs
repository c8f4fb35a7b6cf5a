import { spawn } from "node:child_process";
import { existsSync, realpathSync } from "node:fs";
import * as nodeModule from "node:module";
import { fileURLToPath } from "node:url";
import {
  installPackages,
  installSystemPackages,
  isOnPath,
  tryToInstallSystemPackages,
} from "./tools/set-up.mjs";

const runtime = installPackages();
const browsers = ["chromium", "chromium-browser", "google-chrome", "google-chrome-stable", "microsoft-edge"];
// On other systems the browser is installed in other places, and the program reports it if none is found.
const needsBrowser = process.platform === "linux" && !process.env.VELLMAR_BROWSER && !browsers.some(isOnPath);
// Without its sandbox helper, Chromium starts only where the system allows user namespaces.
if (needsBrowser) installSystemPackages(["chromium", "chromium-sandbox"]);
// These are optional: the program tells the user when a feature needs a missing one.
const extras = [];
if (!isOnPath("mosh-client")) extras.push("mosh");
if (!existsSync("/usr/share/doc/libfido2-1")) extras.push("libfido2-1");
tryToInstallSystemPackages(extras);

// Compiling the sources takes most of the start. With this cache, every process reuses that from the second start
// on.
process.env.NODE_COMPILE_CACHE ??= fileURLToPath(new URL("dist/compile-cache", import.meta.url));
process.env.VELLMAR_BUNDLES = "1";

if (realpathSync(process.execPath) === realpathSync(runtime)) {
  // npm has found the program's own Node already: no second process is needed.
  nodeModule.enableCompileCache();
  await import("./main-process/main.ts");
} else {
  const program = fileURLToPath(new URL("main-process/main.ts", import.meta.url));
  const child = spawn(runtime, [program, ...process.argv.slice(2)], { stdio: "inherit" });
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.on(signal, () => child.kill(signal));
  child.on("exit", (code, signal) => process.exit(signal ? 1 : code));
}
