import { COMPLETIONS_PATH, type CommandSpec } from "#shared/terminal/completion-spec.ts";

/** Gives nothing for a command without a spec, and for one whose spec cannot be loaded. */
export type LoadSpec = (command: string) => Promise<CommandSpec | undefined>;

/** `readFile` reads a JSON file of the completion data. Each file is read once, unless that fails. */
export function createSpecLoader(readFile: (path: string) => Promise<unknown>) {
  const files = new Map<string, Promise<unknown>>();
  function load<Content>(path: string): Promise<Content | undefined> {
    const file = files.get(path) ?? readFile(path).catch(() => void files.delete(path));
    files.set(path, file);
    return file as Promise<Content | undefined>;
  }
  const loadNames = () => load<string[]>("names.json");
  const loadSpec: LoadSpec = async (command) =>
    (await loadNames())?.includes(command) ? load(`commands/${command}.json`) : undefined;
  return { loadNames, loadSpec };
}

/** The specs from the page's own server, shared by the terminals of the window. */
export const windowSpecs = createSpecLoader(async (path) =>
  (await fetch(`/${COMPLETIONS_PATH}/${path}`)).json(),
);
