import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, dirname, join } from "node:path";
import react from "@vitejs/plugin-react";
import { build, createServer, type InlineConfig, preview } from "vite";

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

const headers = { "Content-Security-Policy": contentPolicy };
const port = 0;
const host = "127.0.0.1";

interface ServedPage {
  address: string;
  close(): Promise<void>;
}

const configOf = (page: string): InlineConfig => ({
  configFile: false,
  root: dirname(page),
  plugins: [react()],
  html: { cspNonce: nonce },
  logLevel: "error",
});

/** Serves a page from source, and follows every change. */
export async function servePage(page: string): Promise<ServedPage> {
  const repository = join(import.meta.dirname, "../../../..");
  const server = await createServer({
    ...configOf(page),
    cacheDir: join(repository, "node_modules/.vite-kit"),
    server: { host, port, headers, fs: { allow: [repository] } },
  });
  await server.listen();
  return { address: `${server.resolvedUrls!.local[0]}${basename(page)}`, close: () => server.close() };
}

/** Serves a page as one development bundle: it loads at once, and React still reports warnings. */
export async function servePackedPage(page: string): Promise<ServedPage> {
  const outDir = await mkdtemp(join(tmpdir(), "vellmar-kit-"));
  process.env.NODE_ENV = "development";
  const config = configOf(page);
  await build({
    ...config,
    mode: "development",
    build: { outDir, target: "esnext", minify: false, rolldownOptions: { input: page } },
  });
  const server = await preview({ ...config, build: { outDir }, preview: { host, port, headers } });
  return {
    address: `${server.resolvedUrls!.local[0]}${basename(page)}`,
    async close() {
      await server.close();
      await rm(outDir, { recursive: true });
    },
  };
}
