import { enableCompileCache } from "node:module";
import { join } from "node:path";

// Reading the sources takes most of the start; from the second start on they come compiled.
enableCompileCache(join(import.meta.dirname, "../dist/compile-cache"));

const { start } = await import("./start.ts");
try {
  await start(process.argv.slice(2));
} catch (error) {
  console.error("Vellmar could not start.", error);
  process.exit(1);
}
