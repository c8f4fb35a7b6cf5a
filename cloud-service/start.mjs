// Plain JavaScript for any Node, as it may run before anything is installed.
import { spawn } from "node:child_process";
import { realpathSync } from "node:fs";
import { join } from "node:path";
import { installPackages } from "../tools/set-up.mjs";

const runtime = installPackages();
if (realpathSync(process.execPath) === realpathSync(runtime)) {
  await import("./main.ts");
} else {
  const program = join(import.meta.dirname, "main.ts");
  const child = spawn(runtime, [program, ...process.argv.slice(2)], { stdio: "inherit" });
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.on(signal, () => child.kill(signal));
  child.on("exit", (code, signal) => process.exit(signal ? 1 : code));
}
