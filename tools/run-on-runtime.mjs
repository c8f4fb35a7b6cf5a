import { spawn } from "node:child_process";
import { realpathSync } from "node:fs";
import { pathToFileURL } from "node:url";

/** Runs a TypeScript program, with this process's arguments, on the project's own Node. */
export async function runOnRuntime(runtime, program) {
  if (realpathSync(process.execPath) === realpathSync(runtime)) {
    // npm has found that Node already: no second process is needed.
    await import(pathToFileURL(program));
    return;
  }
  const child = spawn(runtime, [program, ...process.argv.slice(2)], { stdio: "inherit" });
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.on(signal, () => child.kill(signal));
  child.on("exit", (code, signal) => process.exit(signal ? 1 : code));
}
