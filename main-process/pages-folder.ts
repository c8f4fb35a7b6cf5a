import { getBuiltFolder, root } from "./built-folder.ts";

let folder: Promise<string> | undefined;

/** The folder of the built pages. */
export function getPagesFolder(): Promise<string> {
  folder ??= getBuiltFolder({
    name: "pages",
    sources: ["ui-process", "page-bridge", "shared", "native", "vite.config.ts", "package-lock.json"],
    async build(outDir) {
      const { build } = await import("vite");
      await build({ root, logLevel: "warn", build: { outDir } });
    },
  });
  return folder;
}
