import { workerData } from "node:worker_threads";
import { build } from "vite";

const { root, outDir } = workerData as { root: string; outDir: string };
await build({ root, logLevel: "warn", build: { outDir, emptyOutDir: false } });
