// Plain JavaScript for any Node, as it may run before anything is installed.
import { spawnSync } from "node:child_process";
import { join } from "node:path";
import { installPackages } from "../../../../tools/set-up.mjs";

const program = join(import.meta.dirname, "open-kit-page.ts");
const { status } = spawnSync(installPackages(), [program, ...process.argv.slice(2)], { stdio: "inherit" });
process.exit(status ?? 1);
