import { workerData } from "node:worker_threads";
import { build } from "vite";

const { root, outDir } = workerData as { root: string; outDir: string };
// Read as it is, the configuration leaves no temporary file in the program's folder.
await build({ root, configLoader: "native", logLevel: "warn", build: { outDir, emptyOutDir: false } });
