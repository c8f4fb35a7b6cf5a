import { runUtilityProcess } from "../utility-process.ts";
import { FidoSignServer, type SignWithKey } from "./fido-sign-server.ts";

/** The FIDO process with a device that the test holds. */
await runUtilityProcess(async (test) => {
  const { sign } = test.use<{ sign: SignWithKey }>("device");
  const server = new FidoSignServer(sign);
  return (client) => server.serve(client);
});
