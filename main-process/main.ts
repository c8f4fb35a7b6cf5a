import { pathToFileURL } from "node:url";
import { BrowserStartError } from "#native/desktop-shell/browser/browser-start-error.ts";

try {
  const { launchProgram } = await import("./launch-program.ts");
  const launched = await launchProgram(process.argv.slice(2));
  // Another instance is running and handles the arguments.
  if (!launched) process.exit(0);
  launched.browser.firstPage.catch((error) => error instanceof BrowserStartError && giveUp(error));
  // The browser is now opening the first window, and everything else loads meanwhile.
  const { bundleProcesses, processScript } = await import("./process-scripts.ts");
  if (process.env.VELLMAR_BUNDLES) await bundleProcesses();
  const { start }: typeof import("./start.ts") = await import(
    pathToFileURL(processScript("main-process/start.ts")).href
  );
  await start(launched);
} catch (error) {
  giveUp(error);
}

function giveUp(error: unknown): never {
  // A stack trace would only hide the remedy.
  if (error instanceof BrowserStartError) console.error(error.message);
  else console.error("Vellmar could not start.", error);
  process.exit(1);
}
