import { logger } from "#shared/logger/logger.ts";

/** Harmless errors that the browser raises when a layout settles a frame later; the wording varies by version. */
const ignoreList = [
  "ResizeObserver loop limit exceeded",
  "ResizeObserver loop completed with undelivered notifications.",
];

/** The only place where failures that nobody caught are reported. */
export function setupUncaughtExceptionsHandlers(): void {
  addEventListener("error", ({ message, error }) => {
    if (!ignoreList.includes(message)) logger.exception("Unhandled Error", error);
  });
  addEventListener("unhandledrejection", ({ reason }) => {
    logger.exception("Unhandled Promise Rejection", reason);
  });
}
