import { enableCompileCache } from "node:module";
import { join } from "node:path";

enableCompileCache(join(import.meta.dirname, "../dist/compile-cache"));
const { runUtilityProcess } = await import("./utility-process.ts");

await runUtilityProcess(async () => {
  const { sign } = await import("#native/libfido2/sign.ts");
  const { FidoSignServer } = await import("./fido-process/fido-sign-server.ts");
  const server = new FidoSignServer(sign);
  return (client) => server.serve(client);
});
