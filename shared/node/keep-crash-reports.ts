import { randomUUID } from "node:crypto";
import { mkdir, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { endpoints } from "../endpoints.ts";
import type { ReportTarget } from "../logger/crash-reporting.ts";

/** A fault that repeats must not fill the disk. */
const REPORTS_KEPT = 100;

/**
 * Keeps each report as a file, readable by this user only. Where the build names a service for them, they go
 * there and are removed; what could not be sent goes with a later one.
 */
export function keepCrashReportsIn(folder: string, service = endpoints.crashReports): ReportTarget {
  return async (report) => {
    await mkdir(folder, { recursive: true, mode: 0o700 });
    const name = `${new Date().toISOString().replaceAll(":", "-")}-${randomUUID()}.json`;
    await writeFile(join(folder, name), JSON.stringify(report, writeAnything(), 2), { mode: 0o600 });
    // Names begin with the time.
    const kept = (await readdir(folder)).sort();
    await Promise.all(
      kept.splice(0, kept.length - REPORTS_KEPT).map((old) => rm(join(folder, old), { force: true })),
    );
    if (!service) return;
    for (const file of kept) if (!(await send(join(folder, file), service))) return;
  };
}

/** Tells whether the service can be reached. */
async function send(path: string, service: string): Promise<boolean> {
  // Another process may just have sent it.
  const report = await readFile(path, "utf8").catch(() => undefined);
  if (report === undefined) return true;
  const headers = { "content-type": "application/json" };
  const response = await fetch(service, { method: "POST", headers, body: report }).catch(() => undefined);
  if (!response?.ok) return false;
  await rm(path, { force: true });
  return true;
}

/** A report is kept whatever hangs on it. */
function writeAnything(): (key: string, value: unknown) => unknown {
  const open: unknown[] = [];
  return function (this: unknown, _, value) {
    if (typeof value === "bigint") return String(value);
    if (typeof value !== "object" || value === null) return value;
    // What is being written now lies between the root and this value's owner.
    while (open.length > 0 && open.at(-1) !== this) open.pop();
    if (open.includes(value)) return "[Circular]";
    open.push(value);
    return value;
  };
}
