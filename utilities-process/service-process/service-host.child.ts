import { createServer } from "node:net";
import { ExecAnalytics } from "#shared/connecting/exec-analytics.ts";
import { Link } from "#shared/link/link.ts";
import { localSocketChannel } from "#shared/link/local-socket-channel.ts";
import { createServiceHost } from "./service-host.ts";

const serve = createServiceHost({
  execAnalytics: new ExecAnalytics({ send() {} }),
  securityKeys: { fido2Sign: () => Promise.reject(new Error("no key")), removeSign: async () => {} },
  getKeepaliveInterval: () => 0,
});
let clients = 0;
createServer(async (socket) => {
  clients++;
  await serve(new Link(localSocketChannel(socket)));
  if (--clients === 0) process.exit();
}).listen(process.argv[2], () => process.send?.("ready"));
