import { spawn } from "node:child_process";
import { join } from "node:path";
import { parseArgs } from "node:util";
import { servePackedPage, servePage } from "./serve-kit-page.ts";
import { takePictures } from "./take-pictures.ts";

const { values } = parseArgs({
  options: { pictures: { type: "boolean" }, section: { type: "string" } },
});
const page = join(import.meta.dirname, "kit-page.html");

if (values.pictures) {
  const { address, close } = await servePackedPage(page);
  const folder = join(import.meta.dirname, "../../../../pictures");
  await takePictures(address, { folder, section: values.section });
  await close();
  console.log(`Pictures of every section are in ${folder}`);
} else {
  const { address } = await servePage(page);
  console.log(`The component kit is at ${address}`);
  const opener = { darwin: "open", win32: "explorer" }[process.platform as string] ?? "xdg-open";
  // If no opener is installed, the printed address can be opened by hand.
  spawn(opener, [address], { stdio: "ignore" }).on("error", () => {});
}
