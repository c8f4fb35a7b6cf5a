import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { ExecResult } from "#shared/connecting/service-provider.ts";
import { getEnvironment } from "#shared/environment/environment.ts";

/** No honest host has so many processes on terminals. */
const MOST_LINES = 10_000;

/** Runs a command beside a session, over the same login, with a text as its input. */
export type RunBeside = (command: string, input: string) => Promise<ExecResult>;

/**
 * Gives the name of the program that reads what is typed into a session now; undefined where nothing tells. For bash,
 * it is "bash" only while that waits for a command.
 */
export async function findSessionReader(runBeside: RunBeside): Promise<string | undefined> {
  const script = readFileSync(join(getEnvironment().shellInjectionDirectory, "session-readers.sh"), "utf8");
  const { data } = await runBeside("exec sh", script);
  return parseSessionReaders(data);
}

/** From what the script has printed; the login may say more before it. */
export function parseSessionReaders(output: string): string | undefined {
  if (output.split("\n", MOST_LINES + 1).length > MOST_LINES) return undefined;
  const onTerminals = Array.from(
    output.matchAll(/^vellmar:(front|back) (\d+) (\d+) (.*?)\r?$/gm),
    ([, place, pid, parent, name]) => ({
      isInFront: place === "front",
      pid: pid!,
      parent: parent!,
      name: name!,
    }),
  );
  const children = Map.groupBy(onTerminals, ({ parent }) => parent);
  // Of several in front, the innermost reads, such as the shell that `su` has opened.
  const readersBelow = (pid: string): string[] => {
    const processes = children.get(pid) ?? [];
    // A hostile host could list each process many times, and the walk would never end.
    children.delete(pid);
    return processes.flatMap(({ pid, isInFront, name }) => {
      const below = readersBelow(pid);
      return below.length === 0 && isInFront ? [name] : below;
    });
  };
  for (const [, server] of output.matchAll(/^vellmar:above (\d+)\r?$/gm)) {
    // A server that runs all sessions in one process does not tell which terminal is ours.
    const [reader, ...others] = new Set(readersBelow(server!));
    if (reader) return others.length === 0 ? reader : undefined;
  }
  return undefined;
}
