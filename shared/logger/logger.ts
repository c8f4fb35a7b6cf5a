import { CrashReporting } from "./crash-reporting.ts";
import { isIgnorable, ReportedError } from "./reported-error.ts";

export type LogLevel = "fatal" | "error" | "warning" | "info" | "debug";

export interface CaptureContext {
  level?: LogLevel;
  extra?: Record<string, unknown>;
  tags?: Record<string, string>;
  /** Named records that belong together, such as a check's issues. */
  contexts?: Record<string, unknown>;
}

export interface LoggedUser {
  id?: string;
  email?: string;
}

/**
 * The logging interface of every process. Failures become crash reports; notes become breadcrumbs, which are sent
 * with the next report. Never pass it a secret or an action's payload.
 */
interface Logger {
  exception(message: string, error?: unknown, context?: CaptureContext): void;
  info(message: string, data?: Record<string, unknown>): void;
  setUser(user: LoggedUser | null): void;
  setTag(key: string, value: string): void;
  /** Waits until pending reports are stored, for at most `timeout` milliseconds. */
  flush(timeout: number): Promise<void>;
  /** Failures inside `work`, which must be synchronous, are reported with the collection and the step. */
  withEncryptionLogin<Result>(label: string, collection: string, work: () => Result): Result;
  setCryptoContext(fields: Record<string, unknown>): void;
  setStorageContext(fields: Record<string, unknown>): void;
}

/** The backend of this process's logger. Start-up code tells it where reports go. */
export const crashReporting = new CrashReporting();

export const logger = makeLogger(crashReporting);

export function makeLogger(reporting: CrashReporting): Logger {
  const { scope } = reporting;
  return {
    exception(message, error, context) {
      if (isIgnorable(error)) return;
      const reported = new ReportedError(message, error);
      reporting.capture(reported, context);
      reporting.addBreadcrumb("error", `${reported.name}: ${reported.message}`);
    },
    info: (message, data) => reporting.addBreadcrumb("info", message, data),
    setUser(user) {
      reporting.user = user;
    },
    setTag(key, value) {
      scope.tags[key] = value;
    },
    flush: (timeout) => reporting.flush(timeout),
    withEncryptionLogin(label, collection, work) {
      const { extra } = scope;
      scope.extra = { ...extra, collection, encryption_login: label };
      try {
        return work();
      } finally {
        scope.extra = extra;
      }
    },
    setCryptoContext(fields) {
      scope.contexts.crypto = { ...(scope.contexts.crypto as object), ...fields };
    },
    setStorageContext(fields) {
      scope.contexts.storage = fields;
    },
  };
}
