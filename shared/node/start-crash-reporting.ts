import { join } from "node:path";
import { showOnConsole } from "../logger/crash-reporting.ts";
import { crashReporting, logger } from "../logger/logger.ts";
import { keepCrashReportsIn } from "./keep-crash-reports.ts";
import { recordRequests } from "./record-requests.ts";

const LAST_REPORTS_MS = 2000;

/**
 * The first thing that a Node process does. From here on its reports are stored in the user data folder, and an
 * uncaught error is reported without ending a process that has finished starting.
 */
export function startCrashReporting(category: "main" | "background" | "node", userDataPath: string): void {
  const keep = keepCrashReportsIn(join(userDataPath, "crash-reports"));
  crashReporting.start((report) => {
    // For a developer who started the program in a terminal.
    showOnConsole(report);
    return keep(report);
  }, category);
  const processName = category === "node" ? "a utility" : `the ${category}`;
  process.on("uncaughtException", async (error, origin) => {
    logger.exception(`An uncaught exception in ${processName} process`, error);
    // Other rejections are handled below. This one comes from the start-up code, and a half-started process is
    // useless.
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
