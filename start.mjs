import { existsSync } from "node:fs";
import * as nodeModule from "node:module";
import { fileURLToPath } from "node:url";
import { runOnRuntime } from "./tools/run-on-runtime.mjs";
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

// An older Node lacks this, and then starts the program's own, which reads the variable.
nodeModule.enableCompileCache?.();
await runOnRuntime(runtime, fileURLToPath(new URL("main-process/main.ts", import.meta.url)));
