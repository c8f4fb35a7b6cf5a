import { dirname, join } from "node:path";
import { logger } from "#shared/logger/logger.ts";
import { getBuiltFolder, root } from "./built-folder.ts";

const scripts = [
  "background-process/src/start-background.ts",
  "utilities-process/service-process.ts",
  "utilities-process/fido-process.ts",
];

/** Packages of many modules that need no file beside them. All others are loaded from where they are installed. */
const bundledPackages =
  /^(zod|@reduxjs\/toolkit|redux|redux-thunk|immer|reselect|redux-saga|@redux-saga\/.+)($|\/)/;

let folder: string | undefined;

/** From now on the processes start from bundles: loading hundreds of modules takes them several times as long. */
export async function bundleProcesses(): Promise<void> {
  try {
    folder = await getBuiltFolder({
      name: "processes",
      sources: ["background-process", "utilities-process", "shared", "native", "package-lock.json"],
      build: bundle,
    });
  } catch (error) {
    logger.exception("The processes start from their sources, since they could not be bundled", error);
  }
}

/** Where the script of a process lies that main starts, given its source. */
export function processScript(source: string): string {
  return folder ? join(folder, source.replace(/ts$/, "js")) : join(root, source);
}

async function bundle(dir: string): Promise<void> {
  const { build } = await import("rolldown");
  await build({
    cwd: root,
    input: Object.fromEntries(scripts.map((source) => [source.replace(/\.ts$/, ""), source])),
    platform: "node",
    external: (id) => /^(node:|[^./#])/.test(id) && !bundledPackages.test(id),
    plugins: [
      {
        name: "keep-folders",
        transform: (code, id) =>
          code.includes("import.meta.dirname")
            ? code.replaceAll("import.meta.dirname", JSON.stringify(dirname(id)))
            : null,
      },
    ],
    output: { dir, format: "esm" },
  });
}
