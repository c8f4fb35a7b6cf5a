// Runs the programs under bench/, all or those named after "npm run bench --", and ends with one table.
import { spawnSync } from "node:child_process";
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Verdict } from "../bench/support/judge.ts";

const folder = join(import.meta.dirname, "../bench");
// A second dot marks a part of a program, such as its page.
const programs = readdirSync(folder).flatMap((file) => /^([\w-]+)\.ts$/.exec(file)?.[1] ?? []);
const asked = process.argv.slice(2);
const unknown = asked.filter((name) => !programs.includes(name));
if (unknown.length > 0) {
  console.error(`There is no benchmark ${unknown.join(" or ")}. Choose among: ${programs.join(", ")}`);
  process.exit(2);
}

const home = mkdtempSync(join(tmpdir(), "v-home-"));
const verdictsFile = join(home, "verdicts");
// The user's own shell files would slow the shells down.
const env = { ...process.env, HOME: home, VELLMAR_BENCH_VERDICTS: verdictsFile };
const rows = [["", "program", "what, against what", "ratio", "limit", "figures"]];
for (const name of asked.length > 0 ? asked : programs) {
  console.log(`\n${name}`);
  writeFileSync(verdictsFile, "");
  const { status } = spawnSync(process.execPath, [join(folder, `${name}.ts`)], { env, stdio: "inherit" });
  const lines = readFileSync(verdictsFile, "utf8").split("\n").filter(Boolean);
  const verdicts = lines.map((line): Verdict => JSON.parse(line));
  for (const { what, ratio, limit, figures, isKept } of verdicts) {
    rows.push([isKept ? "ok" : "FAIL", name, what, ratio, limit, figures]);
  }
  if (status === 0) continue;
  process.exitCode = 1;
  if (verdicts.every(({ isKept }) => isKept)) rows.push(["FAIL", name, "the program has broken off"]);
}
rmSync(home, { recursive: true, force: true, maxRetries: 5 });

const widths = rows[0]!.map((_, column) => Math.max(...rows.map((row) => row[column]?.length ?? 0)));
console.log();
for (const row of rows)
  console.log(
    row
      .map((cell, column) => cell.padEnd(widths[column]!))
      .join("  ")
      .trimEnd(),
  );
