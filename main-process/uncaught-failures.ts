import { logger } from "#shared/logger/logger.ts";

/** A failure that nobody has caught is reported, and the program goes on: other windows may hold work. */
export function reportUncaughtFailures(): void {
  process.on("uncaughtException", (error) => {
    logger.exception("An uncaught exception in the main process", error);
  });
  process.on("unhandledRejection", (reason) => {
    logger.exception("An uncaught rejection in the main process", reason);
  });
}
