export type LogLevel = "fatal" | "error" | "warning" | "info" | "debug";

export interface CaptureContext {
  level?: LogLevel;
  extra?: Record<string, unknown>;
  tags?: Record<string, string>;
}

export interface LoggedUser {
  id: string;
  email?: string;
}

/**
 * The one front through which every process logs. Failures become crash reports; notes become breadcrumbs,
 * which travel with the next report. Never hand it a secret or an action's payload.
 */
export interface Logger {
  exception(message: string, error?: unknown, context?: CaptureContext): void;
  info(message: string, data?: Record<string, unknown>): void;
  setUser(user: LoggedUser | null): void;
  setTag(key: string, value: string): void;
  /** Waits until pending reports are out, `timeout` milliseconds at the most. */
  flush(timeout: number): Promise<void>;
  /** What fails inside `work` is reported with the collection and the step it belongs to. */
  withEncryptionLogin<Result>(label: string, collection: string, work: () => Result): Result;
  getUserId(): Promise<string>;
  setCryptoContext(fields: Record<string, unknown>): void;
  setStorageContext(fields: Record<string, unknown>): void;
}
