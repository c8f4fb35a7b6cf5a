import { logger } from "#shared/logger/logger.ts";

/** Raised by the browser when a layout settles a frame later; nothing is wrong then. */
const harmlessError = "ResizeObserver loop limit exceeded";

/** The only place where failures that nobody caught are reported. */
export function setupUncaughtExceptionsHandlers(): void {
  addEventListener("error", ({ message, error }) => {
    if (message !== harmlessError) logger.exception("Unhandled Error", error);
  });
  addEventListener("unhandledrejection", ({ reason }) => {
    logger.exception("Unhandled Promise Rejection", reason);
  });
}
