import { once } from "node:events";
import { join } from "node:path";
import { Worker } from "node:worker_threads";
import { getBuiltFolder, root } from "./built-folder.ts";

/** Within the folder of the built pages. */
export const DOCUMENTATION_FOLDER = "documentation";

let folder: Promise<string> | undefined;

/** The folder of the built pages. */
export function getPagesFolder(): Promise<string> {
  folder ??= getBuiltFolder({
    name: "pages",
    sources: [
      "ui-process",
      "page-bridge",
      "shared",
      "native",
      "docs",
      "main-process/documentation-pages.ts",
      "vite.config.ts",
      "package-lock.json",
    ],
    build: buildPages,
  });
  return folder;
}

/** Vite sets NODE_ENV. A worker has an environment of its own, so the user's shells don't inherit that. */
export async function buildPages(outDir: string): Promise<void> {
  const worker = new Worker(join(root, "main-process/build-pages.worker.ts"), {
    workerData: { root, outDir },
    env: { ...process.env, NODE_ENV: "production" },
    execArgv: [],
  });
  await once(worker, "exit");
}
