import { enableCompileCache } from "node:module";
import { join } from "node:path";

enableCompileCache(join(import.meta.dirname, "../dist/compile-cache"));
const { runUtilityProcess } = await import("./utility-process.ts");

// A device on a terminal line becomes the terminal of this process, which must outlive pulling it out.
process.on("SIGHUP", () => {});

await runUtilityProcess(async () => {
  const { sign } = await import("#native/libfido2/sign.ts");
  const { FidoSignServer } = await import("./fido-process/fido-sign-server.ts");
  const { serveDevices } = await import("./fido-process/serve-devices.ts");
  const server = new FidoSignServer(sign);
  return async (client) => void (await Promise.all([server.serve(client), serveDevices(client, server)]));
});
