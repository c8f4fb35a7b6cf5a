import { logger } from "./logger/logger.ts";

/** The error handler of every workflow runner: names the error and the workflow in which it arose. */
export function reportUnhandledWorkflowError(error: unknown, { sagaStack }: { sagaStack: string }): void {
  const stack = error instanceof Error ? error.stack : undefined;
  const name = /^\w+/.exec(stack ?? "")?.[0] ?? "UnknownError";
  const workflow = /created by (\S+)/.exec(sagaStack)?.[1] ?? "an unknown workflow";
  logger.exception(`Unhandled workflow error: ${name} in ${workflow}`, error, { level: "fatal" });
}
