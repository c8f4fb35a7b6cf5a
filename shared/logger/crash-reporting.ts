import type { Dispose } from "../dispose.ts";
import type { CaptureContext, LoggedUser, LogLevel } from "./logger.ts";

interface Breadcrumb {
  timestamp: string;
  level: LogLevel;
  category: string;
  message: string;
  data?: Record<string, unknown>;
}

/** One failure as it is stored and sent, with its context. */
export interface CrashReport extends Required<CaptureContext> {
  id: string;
  timestamp: string;
  category: string;
  name: string;
  message: string;
  stack: StackFrame[];
  user: LoggedUser | null;
  breadcrumbs: Breadcrumb[];
}

interface StackFrame {
  function: string;
  file: string;
  line: number;
  column: number;
}

/** Stores a report. A returned promise settles once the report can no longer be lost. */
export type ReportTarget = (report: CrashReport) => Promise<void> | void;

type Scope = Required<Pick<CaptureContext, "extra" | "tags" | "contexts">>;

const BREADCRUMBS_KEPT = 100;

export function showOnConsole({ name, message, stack }: CrashReport): void {
  console.error(`${name}: ${message}`, ...stack.map(({ file, line }) => `\n  ${file}:${line}`));
}

/** Collects the context for reports and passes reports on. Every process has one. */
export class CrashReporting {
  /** Which kind of process this is, on every breadcrumb and report. */
  category = defaultCategory();
  user: LoggedUser | null = null;
  readonly scope: Scope = { extra: {}, tags: {}, contexts: {} };
  #target: ReportTarget = showOnConsole;
  #breadcrumbs: Breadcrumb[] = [];
  #pending = new Set<Promise<void>>();

  /** Sends reports to `target` from now on. `category` overrides the guessed kind of process. */
  start(target: ReportTarget, category = this.category): Dispose {
    const former = { target: this.#target, category: this.category };
    this.#target = target;
    this.category = category;
    return () => {
      this.#target = former.target;
      this.category = former.category;
    };
  }

  addBreadcrumb(level: LogLevel, message: string, data?: Record<string, unknown>, category = this.category) {
    const timestamp = new Date().toISOString();
    this.#breadcrumbs.push({ timestamp, level, category, message, ...(data && { data }) });
    if (this.#breadcrumbs.length > BREADCRUMBS_KEPT) this.#breadcrumbs.shift();
  }

  capture(error: Error, { level = "error", extra, tags, contexts }: CaptureContext = {}): void {
    const { scope, category, user } = this;
    const report: CrashReport = {
      id: crypto.randomUUID(),
      timestamp: new Date().toISOString(),
      level,
      category,
      name: error.name,
      message: error.message,
      stack: readStack(error.stack),
      user,
      extra: { ...scope.extra, ...extra },
      tags: { ...scope.tags, ...tags },
      contexts: { ...scope.contexts, ...contexts },
      breadcrumbs: [...this.#breadcrumbs],
    };
    const delivery = this.keep(report).catch((reason) =>
      console.error("A crash report could not be kept.", reason),
    );
    this.#pending.add(delivery);
    void delivery.then(() => this.#pending.delete(delivery));
  }

  /** Hands on a report that another process has made. */
  async keep(report: CrashReport): Promise<void> {
    await this.#target(report);
  }

  async flush(timeout: number): Promise<void> {
    const timeIsUp = Promise.withResolvers<void>();
    const timer = setTimeout(timeIsUp.resolve, timeout);
    await Promise.race([Promise.all(this.#pending), timeIsUp.promise]);
    clearTimeout(timer);
  }
}

function readStack(stack = ""): StackFrame[] {
  return stack.split("\n").flatMap((line) => {
    const frame = /^\s+at (?:(.*) \()?(.*?):(\d+):(\d+)\)?$/.exec(line);
    if (!frame) return [];
    const [, name = "", file = "", lineNumber, column] = frame;
    return { function: name, file: shortenFileName(file), line: Number(lineNumber), column: Number(column) };
  });
}

/** Folder names reveal the user and differ between machines. */
export function shortenFileName(file: string): string {
  const isWindowsPath = /^[a-z]:\\/i.test(file) || (file.includes("\\") && !file.includes("/"));
  const path = isWindowsPath ? file.replace(/^[a-z]:/i, "").replaceAll("\\", "/") : file;
  return `app:///${path.slice(path.lastIndexOf("/") + 1)}`;
}

function defaultCategory(): string {
  if ("document" in globalThis) return "ui";
  if ("importScripts" in globalThis) return "worker";
  return "process" in globalThis ? "node" : "unknown";
}
