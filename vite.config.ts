import { join } from "node:path";
import react from "@vitejs/plugin-react";
import { defineConfig, type Plugin, type Rolldown } from "vite";
import { documentationPages } from "./main-process/documentation-pages.ts";

const page = (name: string) => join(import.meta.dirname, "ui-process/src", name, "main.html");
const pages = [page("app"), page("settings-process"), page("app/desktop-dialogs")];

/** The pages that load a module at their start, as one digit for each page, by the module's id. */
let startingPages: Map<string, string> | undefined;

/**
 * Names the file of a module that a page loads at its start. The bundler would make hundreds of small files of them,
 * for which the browser asks one after another.
 */
function startFile(id: string, context: Rolldown.ChunkingContext): string | null {
  startingPages ??= findStartingPages(context);
  const pagesOfModule = startingPages.get(id);
  return pagesOfModule ? `start-${pagesOfModule}` : null;
}

function findStartingPages(context: Rolldown.ChunkingContext): Map<string, string> {
  const found = new Map<string, string>();
  for (const [number, entry] of pages.entries()) {
    const loaded = new Set([entry]);
    for (const id of loaded) for (const each of context.getModuleInfo(id)!.importedIds) loaded.add(each);
    for (const id of loaded) found.set(id, `${found.get(id) ?? ""}${number}`);
  }
  // Whatever imports the boot data waits for it, and so would all that shares a file with that.
  const waiting = new Set([join(import.meta.dirname, "page-bridge/boot-data.ts")]);
  for (const id of waiting) for (const each of context.getModuleInfo(id)!.importers) waiting.add(each);
  for (const id of waiting) found.delete(id);
  return found;
}

/**
 * The library behind `shared/codec` compiles a reader for each kind of record, which the pages' content policy
 * forbids. Its fallback adds field after field to an empty object, which takes three times as long and delayed long
 * record lists in every window. Copying the first record gives an object with all fields from the start.
 */
const readRecordsWithoutCompiling: Plugin = {
  name: "read-records-without-compiling",
  transform: {
    filter: { id: /\/msgpackr\/unpack\.js$/ },
    handler(code) {
      const reader = /let object = \{\};(\s+for \(let i = 0, l = structure\.length;.+?\n\t\t\}\n)/s;
      if (!reader.test(code))
        throw new Error("msgpackr reads records in a new way: see whether this is still needed.");
      return code.replace(
        reader,
        "let object = { ...structure.first };$1\t\tstructure.first ??= { ...object };\n",
      );
    },
  },
};

export default defineConfig({
  publicDir: "page-bridge/public",
  plugins: [react(), readRecordsWithoutCompiling, documentationPages],
  // The page server puts a fresh value in its place each time a page is loaded.
  html: { cspNonce: "__NONCE__" },
  build: {
    target: "esnext",
    modulePreload: { polyfill: false },
    chunkSizeWarningLimit: 5000,
    rolldownOptions: {
      input: pages,
      // An `index.ts` only exports other modules, so a page needs no more of these than it uses.
      treeshake: {
        moduleSideEffects: [{ test: /\/ui-process\/src\/[\w-]+\/index\.ts$/, sideEffects: false }],
      },
      output: {
        codeSplitting: {
          includeDependenciesRecursively: false,
          groups: [{ name: startFile, debugName: "start", tags: ["$initial"] }],
        },
      },
    },
  },
});
