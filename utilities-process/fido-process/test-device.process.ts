import { runUtilityProcess } from "../utility-process.ts";
import { FidoSignServer, type SignWithKey } from "./fido-sign-server.ts";

/** The FIDO process with a fake device that the test controls. */
await runUtilityProcess(async (test) => {
  const { sign } = test.use<{ sign: SignWithKey }>("device");
  const server = new FidoSignServer(sign);
  return (client) => server.serve(client);
});
