import { join } from "node:path";
import { showOnConsole } from "./crash-reporting.ts";
import { keepCrashReportsIn } from "./keep-crash-reports.ts";
import { crashReporting, logger } from "./logger.ts";
import { recordRequests } from "./record-requests.ts";

/**
 * The first thing that a process outside the browser does: from here on its reports are kept under the user's
 * data, and an error that nobody has caught is reported and ends nothing.
 */
export function startCrashReporting(category: "main" | "background" | "node", userDataPath: string): void {
  const keep = keepCrashReportsIn(join(userDataPath, "crash-reports"));
  crashReporting.start((report) => {
    // For whoever has started the program in a terminal.
    showOnConsole(report);
    return keep(report);
  }, category);
  const processName = category === "node" ? "a utility" : `the ${category}`;
  process.on("uncaughtException", (error) =>
    logger.exception(`An uncaught exception in ${processName} process`, error),
  );
  process.on("unhandledRejection", (reason) =>
    logger.exception(`An uncaught rejection in ${processName} process`, reason),
  );
  recordRequests();
  logger.info("Crash reporting has been initialised");
}
