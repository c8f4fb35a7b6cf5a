import { dirname, join } from "node:path";
import { pathToFileURL } from "node:url";
import { explainFailure } from "#shared/failure.ts";
import { getBuiltFolder, root } from "./built-folder.ts";

const scripts = [
  "main-process/start.ts",
  "background-process/src/start-background.ts",
  "utilities-process/service-process.ts",
  "utilities-process/fido-process.ts",
];

/** Packages of many modules that need no file beside them. All others are loaded from where they are installed. */
const bundledPackages =
  /^(zod|@reduxjs\/toolkit|redux|redux-thunk|immer|reselect|(typed-)?redux-saga|@redux-saga\/.+|@babel\/runtime|ws)($|\/)/;

/**
 * The modules that the main process runs before it can load a bundle. A bundled copy would be a second instance of
 * them.
 */
const firstModules = ["main-process/launch-program.ts", "main-process/process-scripts.ts"];

let folder: string | undefined;

/** From now on every process runs from a bundle, because loading hundreds of modules takes several times as long. */
export async function bundleProcesses(): Promise<void> {
  try {
    folder = await getBuiltFolder({
      name: "processes",
      sources: [
        "main-process",
        "background-process",
        "utilities-process",
        "shared",
        "native",
        "package-lock.json",
      ],
      isTiedToPlace: true,
      build: bundle,
    });
  } catch (error) {
    console.error(`Vellmar runs from its sources, since they could not be bundled: ${explainFailure(error)}`);
  }
}

/** The path of a process's script, given its source file. */
export function processScript(source: string): string {
  return folder ? join(folder, source.replace(/ts$/, "js")) : join(root, source);
}

async function bundle(dir: string): Promise<void> {
  const { build } = await import("rolldown");
  const isInstalled = (id: string) => /^(node:|[^./#])/.test(id) && !bundledPackages.test(id);
  const { output } = await build({
    cwd: root,
    input: firstModules,
    platform: "node",
    external: isInstalled,
    write: false,
  });
  const loaded = new Set(output.flatMap((file) => (file.type === "chunk" ? file.moduleIds : [])));
  await build({
    cwd: root,
    input: Object.fromEntries(scripts.map((source) => [source.replace(/\.ts$/, ""), source])),
    platform: "node",
    external: isInstalled,
    plugins: [
      {
        name: "keep-places",
        async resolveId(source, importer, { isEntry }) {
          const found = !isEntry && (await this.resolve(source, importer, { skipSelf: true }));
          if (!found || !loaded.has(found.id)) return null;
          return { id: pathToFileURL(found.id).href, external: "absolute" };
        },
        transform: (code, id) =>
          code.includes("import.meta.dirname")
            ? code.replaceAll("import.meta.dirname", JSON.stringify(dirname(id)))
            : null,
        renderChunk: (code) => ({ code: takeBuiltinModules(code) }),
      },
    ],
    output: { dir, format: "esm" },
  });
}

/**
 * Node copies all members of a built-in module that is imported. For "node:http" that loads the whole of `fetch`, which
 * costs every process 40 ms. A module that is asked for by name is not copied.
 */
function takeBuiltinModules(code: string): string {
  return code.replaceAll(
    /^import (?:\* as )?(\w+)?(?:, )?(\{.+\})? from ("node:.+");$/gm,
    (_, whole: string | undefined, members: string | undefined, name: string) => {
      const module = `process.getBuiltinModule(${name})`;
      const taken = members?.replaceAll(" as ", ": ");
      return [whole && `const ${whole} = ${module};`, taken && `const ${taken} = ${module};`]
        .filter(Boolean)
        .join(" ");
    },
  );
}
