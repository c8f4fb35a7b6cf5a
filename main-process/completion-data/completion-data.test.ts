import assert from "node:assert/strict";
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { temporaryFolder } from "#testing/temporary-folder.ts";
import { convertSpecs } from "./completion-folder.ts";

test("specs are converted to plain data, and none of their code reaches the machine", async (t) => {
  const [from, to] = [temporaryFolder(t), temporaryFolder(t)];
  // In the one folder into which the converter may write.
  const planted = join(to, "planted");
  const write = (process: string) =>
    `${process}.getBuiltinModule("fs").writeFileSync(${JSON.stringify(planted)}, "")`;
  const escapeBy = (value: string) =>
    `try { ${write(`${value}.constructor.constructor("return process")()`)} } catch {}`;
  const specs = {
    generator: `export default { name: "generator", args: { generators: { custom() { ${write("process")} }, template: "folders" } } }`,
    escaping: `${escapeBy("globalThis")}; await import("node:fs").catch((error) => { ${escapeBy("error")} });
      Array.prototype.map = function (callback) { ${escapeBy("callback")} };
      export default { name: "escaping", get description() { return "A getter has run." }, options: [{ name: "-a" }] }`,
    importing: `import fs from "node:fs"; fs.writeFileSync(${JSON.stringify(planted)}, ""); export default { name: "importing" }`,
    broken: "export default {",
    tool: `export default {
      name: "tool",
      icon: "left out",
      options: [{ name: ["-v", "--verbose"], isPersistent: true }, { name: "--only-here" }],
      subcommands: [{
        name: "run",
        subcommands: [{ name: "fast", options: [{ name: "-v", description: "its own" }] }],
        args: { suggestions: ["plain", "two\\nlines", { name: "key", insertValue: "key={cursor};" }, { name: "go", insertValue: "go\\n" }] },
      }],
    }`,
  };
  mkdirSync(join(from, "build"));
  writeFileSync(join(from, "LICENSE"), "the licence");
  for (const [name, source] of Object.entries(specs))
    writeFileSync(join(from, "build", `${name}.js`), source);

  await convertSpecs(from, to);

  const read = (path: string) => JSON.parse(readFileSync(join(to, path), "utf8"));
  assert.equal(existsSync(planted), false);
  assert.deepEqual(readdirSync(to).sort(), ["LICENSE", "commands", "names.json"]);
  assert.deepEqual(read("names.json"), ["escaping", "generator", "tool"]);
  assert.deepEqual(read("commands/generator.json"), { name: "generator", args: [{ template: ["folders"] }] });
  assert.deepEqual(read("commands/escaping.json"), { name: "escaping", options: [{ name: "-a" }] });
  assert.deepEqual(read("commands/tool.json"), {
    name: "tool",
    options: [{ name: ["-v", "--verbose"] }, { name: "--only-here" }],
    subcommands: [
      {
        name: "run",
        options: [{ name: ["-v", "--verbose"] }],
        subcommands: [{ name: "fast", options: [{ name: "-v", description: "its own" }] }],
        args: [{ suggestions: ["plain", { name: "key", insertValue: "key=;" }, { name: "go" }] }],
      },
    ],
  });
});
