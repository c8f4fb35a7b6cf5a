import { spawn } from "node:child_process";
import { join } from "node:path";
import { installPackages } from "./tools/set-up.mjs";

const runtime = installPackages();
const program = spawn(
  runtime,
  [join(import.meta.dirname, "main-process/main.ts"), ...process.argv.slice(2)],
  {
    stdio: "inherit",
  },
);
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.on(signal, () => program.kill(signal));
program.on("exit", (code, signal) => process.exit(signal ? 1 : code));
