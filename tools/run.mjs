// Installs what is missing and runs a program of the project: node tools/run.mjs <program> [arguments]
// Plain JavaScript for any Node, as it may run before anything is installed.
import { resolve } from "node:path";
import { runOnRuntime } from "./run-on-runtime.mjs";
import { installPackages } from "./set-up.mjs";

const [program] = process.argv.splice(2, 1);
await runOnRuntime(installPackages(), resolve(program));
