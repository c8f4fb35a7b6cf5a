import { join } from "node:path";
import react from "@vitejs/plugin-react";
import { defineConfig, type Plugin } from "vite";

const page = (name: string) => join(import.meta.dirname, "ui-process/src", name, "main.html");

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
  plugins: [react(), readRecordsWithoutCompiling],
  // The page server puts a fresh value in its place each time a page is loaded.
  html: { cspNonce: "__NONCE__" },
  build: {
    target: "esnext",
    modulePreload: { polyfill: false },
    chunkSizeWarningLimit: 5000,
    rollupOptions: { input: [page("app"), page("settings-process"), page("app/desktop-dialogs")] },
  },
});
