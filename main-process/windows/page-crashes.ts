import type { PageCrash } from "#native/desktop-shell/browser/browser.ts";
import { logger } from "#shared/logger/logger.ts";
import type { MainApplication } from "../application/main-application.ts";

/** Exits of a page's process that need no report, by reason and exit code. */
const normalTerminations = new Map([
  ["killed 1073807364", "External termination (quit, OS, or watchdog)"],
  ["killed 15", "SIGTERM — normal termination signal"],
  ["killed 1", "Normal/clean exit from renderer"],
  ["abnormal-exit 32512", "Graceful reload or quit path"],
]);

/** A page that crashes again this soon would keep crashing, so it is left to the browser's error page. */
const RELOAD_EVERY_MS = 10_000;

/** Reports the crash of a page's process and reloads the window's page. */
export function handlePageCrashes({ shell }: MainApplication): void {
  const reloadedAt = new Map<number, number>();
  shell.on("pageGone", (window, crash) => {
    report(crash);
    if (performance.now() - (reloadedAt.get(window.id) ?? -RELOAD_EVERY_MS) < RELOAD_EVERY_MS) return;
    reloadedAt.set(window.id, performance.now());
    void window.reload();
  });
}

function report({ reason, exitCode }: PageCrash): void {
  if (reason === "clean-exit") return;
  const note = normalTerminations.get(`${reason} ${exitCode}`);
  if (note) console.log(`[renderer gone] ignored: ${reason} (${exitCode}) - ${note}`);
  else {
    const message = `Renderer process terminated with reason '${reason}' and exit code ${exitCode}`;
    logger.exception(message, new Error(message));
  }
}
