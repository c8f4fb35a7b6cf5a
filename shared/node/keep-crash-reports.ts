import { randomUUID } from "node:crypto";
import { mkdir, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import packageFile from "../../package.json" with { type: "json" };
import { endpoints } from "../endpoints.ts";
import type { ReportTarget } from "../logger/crash-reporting.ts";

/** A later version may send the report. */
const build = { release: `Vellmar@${packageFile.version}`, environment: "production" };

/** A fault that repeats must not fill the disk. */
const REPORTS_KEPT = 100;

/**
 * Stores each report as a file that only this user can read. If the build names a reporting service, reports are
 * sent there and deleted; one that could not be sent goes with a later one.
 */
export function keepCrashReportsIn(folder: string, service = endpoints.crashReports): ReportTarget {
  return async (report) => {
    await mkdir(folder, { recursive: true, mode: 0o700 });
    const name = `${new Date().toISOString().replaceAll(":", "-")}-${randomUUID()}.json`;
    await writeFile(join(folder, name), JSON.stringify({ ...build, ...report }, writeAnything(), 2), {
      mode: 0o600,
    });
    // Names begin with the time.
    const kept = (await readdir(folder)).sort();
    await Promise.all(
      kept.splice(0, kept.length - REPORTS_KEPT).map((old) => rm(join(folder, old), { force: true })),
    );
    if (!service) return;
    for (const file of kept) if (!(await send(join(folder, file), service))) return;
  };
}

/** Resolves to whether the service was reachable. */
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

/** A JSON replacer that lets a report be stored whatever values it contains. */
function writeAnything(): (key: string, value: unknown) => unknown {
  const open: unknown[] = [];
  return function (this: unknown, _, value) {
    if (typeof value === "bigint") return String(value);
    if (typeof value !== "object" || value === null) return value;
    // Keep only the path from the root to this value's parent, which is what a cycle can point to.
    while (open.length > 0 && open.at(-1) !== this) open.pop();
    if (open.includes(value)) return "[Circular]";
    open.push(value);
    return value;
  };
}
