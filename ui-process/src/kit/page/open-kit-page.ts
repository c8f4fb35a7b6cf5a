import { spawn } from "node:child_process";
import { fileURLToPath } from "node:url";
import { parseArgs } from "node:util";
import { serveKitPage } from "./serve-kit-page.ts";
import { takePictures } from "./take-pictures.ts";

const { values } = parseArgs({
  options: { pictures: { type: "boolean" }, section: { type: "string" } },
});

const { address, server } = await serveKitPage({ followsChanges: !values.pictures });

if (values.pictures) {
  const folder = fileURLToPath(new URL("../../../../pictures", import.meta.url));
  await takePictures(address, { folder, section: values.section });
  await server.close();
  console.log(`Pictures of every section are in ${folder}`);
} else {
  console.log(`The component kit is at ${address}`);
  const opener = { darwin: "open", win32: "explorer" }[process.platform as string] ?? "xdg-open";
  // Where nothing opens addresses, the printed one can be opened by hand.
  spawn(opener, [address], { stdio: "ignore" }).on("error", () => {});
}
