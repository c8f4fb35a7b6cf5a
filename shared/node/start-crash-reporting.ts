import { join } from "node:path";
import { showOnConsole } from "../logger/crash-reporting.ts";
import { crashReporting, logger } from "../logger/logger.ts";
import { keepCrashReportsIn } from "./keep-crash-reports.ts";
import { recordRequests } from "./record-requests.ts";

const LAST_REPORTS_MS = 2000;

/**
 * The first thing that a process outside the browser does: from here on its reports are kept under the user's
 * data, and an error that nobody has caught is reported and ends nothing that has once started.
 */
export function startCrashReporting(category: "main" | "background" | "node", userDataPath: string): void {
  const keep = keepCrashReportsIn(join(userDataPath, "crash-reports"));
  crashReporting.start((report) => {
    // For whoever has started the program in a terminal.
    showOnConsole(report);
    return keep(report);
  }, category);
  const processName = category === "node" ? "a utility" : `the ${category}`;
  process.on("uncaughtException", async (error, origin) => {
    logger.exception(`An uncaught exception in ${processName} process`, error);
    // Other rejections come below: this one is the start-up code's, and half a process serves nobody.
    if (origin !== "unhandledRejection") return;
    await logger.flush(LAST_REPORTS_MS);
    process.exit(1);
  });
  process.on("unhandledRejection", (reason) =>
    logger.exception(`An uncaught rejection in ${processName} process`, reason),
  );
  recordRequests();
  logger.info("Crash reporting has been initialised");
}
