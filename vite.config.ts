import { join } from "node:path";
import react from "@vitejs/plugin-react";
import { defineConfig } from "vite";

const page = (name: string) => join(import.meta.dirname, "ui-process/src", name, "main.html");

export default defineConfig({
  publicDir: "page-bridge/public",
  plugins: [react()],
  // The page server puts a fresh value in its place each time a page is loaded.
  html: { cspNonce: "__NONCE__" },
  build: {
    target: "esnext",
    modulePreload: { polyfill: false },
    chunkSizeWarningLimit: 5000,
    rollupOptions: { input: [page("ui-process"), page("settings-process"), page("shell-dialogs")] },
  },
});
