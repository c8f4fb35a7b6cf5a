// Turns the package's completion specs into plain data. It runs with the few rights that `convertSpecs` gives it.
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import vm from "node:vm";
import { copySpec } from "./copy-spec.ts";

const EVALUATION_LIMIT_MS = 60_000;

const [from, to] = process.argv.slice(2) as [string, string];

function refuseImport(): never {
  // biome-ignore lint/style/useThrowOnlyError: an error object of ours would hand the evaluated code a way out of its context
  throw "Imports are refused.";
}

async function evaluate(source: string): Promise<unknown> {
  const context = vm.createContext(Object.create(null), { codeGeneration: { strings: false, wasm: false } });
  const module = new vm.SourceTextModule(source, { context, importModuleDynamically: refuseImport });
  await module.link(refuseImport);
  await module.evaluate({ timeout: EVALUATION_LIMIT_MS });
  // Wrapped, or returning it from here would call its `then`.
  return { spec: Reflect.get(module.namespace, "default") };
}

// A promise that a spec leaves rejected is its own affair.
process.on("unhandledRejection", () => {});

mkdirSync(join(to, "commands"));
const names: string[] = [];
for (const file of readdirSync(join(from, "build")).filter((name) => name.endsWith(".js"))) {
  const evaluated = await evaluate(readFileSync(join(from, "build", file), "utf8")).catch(() => undefined);
  const spec = copySpec(Object(evaluated).spec);
  if (!spec) continue;
  const name = basename(file, ".js");
  names.push(name);
  writeFileSync(join(to, "commands", `${name}.json`), JSON.stringify(spec));
}
writeFileSync(join(to, "names.json"), JSON.stringify(names));
writeFileSync(join(to, "LICENSE"), readFileSync(join(from, "LICENSE")));
