import { fileURLToPath } from "node:url";
import react from "@vitejs/plugin-react";
import { createServer, type ViteDevServer } from "vite";

const nonce = "kit-page";

/** As strict as the program's own pages, so that a component which needs more is seen here first. */
const contentPolicy = [
  "default-src 'none'",
  `script-src 'self' 'nonce-${nonce}'`,
  `style-src 'self' 'nonce-${nonce}'`,
  "style-src-attr 'unsafe-inline'",
  "img-src 'self' data:",
  "font-src 'self' data:",
  "connect-src 'self'",
  "frame-src 'self'",
].join("; ");

/** Serves the page on which every component of the kit stands in every state, from source. */
export async function serveKitPage({ followsChanges = false } = {}): Promise<{
  address: string;
  server: ViteDevServer;
}> {
  const server = await createServer({
    configFile: false,
    root: fileURLToPath(new URL(".", import.meta.url)),
    cacheDir: fileURLToPath(new URL("../../../../node_modules/.vite-kit", import.meta.url)),
    plugins: [react()],
    html: { cspNonce: nonce },
    define: { "import.meta.env.STORYBOOK_MODE": "true" },
    server: {
      host: "127.0.0.1",
      port: 0,
      hmr: followsChanges,
      watch: followsChanges ? {} : null,
      headers: { "Content-Security-Policy": contentPolicy },
      fs: { allow: [fileURLToPath(new URL("../../../..", import.meta.url))] },
    },
    logLevel: "warn",
  });
  await server.listen();
  const address = server.httpServer?.address();
  if (typeof address !== "object" || !address) throw new Error("The kit page has no address.");
  return { address: `http://localhost:${address.port}/kit-page.html`, server };
}
