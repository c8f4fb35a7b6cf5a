import { enableCompileCache } from "node:module";
import { join } from "node:path";

enableCompileCache(join(import.meta.dirname, "../dist/compile-cache"));
const { runUtilityProcess } = await import("./utility-process.ts");

await runUtilityProcess(async (main) => {
  const { startServiceHost } = await import("./start-service-host.ts");
  return startServiceHost(main);
});
