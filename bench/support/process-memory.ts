import { readdirSync, readFileSync } from "node:fs";
import { memoryOf } from "./bench-host.ts";

export interface ProcessMemory {
  pid: number;
  /** The script, or the kind of a browser's process. */
  kind: string;
  /** Pages that processes share count once among them. */
  megabytes: number;
}

/** The memory of a process, of its children, and of every process that was started on this data folder. */
export function memoryOfProcesses(rootId: number, folder: string): ProcessMemory[] {
  return readdirSync("/proc")
    .filter((name) => /^\d+$/.test(name))
    .flatMap((id) => {
      const read = (file: string) => readFileSync(`/proc/${id}/${file}`, "utf8");
      try {
        const command = read("cmdline");
        const parent = Number(read("stat").split(") ").at(-1)!.split(" ")[1]);
        if (![Number(id), parent].includes(rootId) && !command.includes(folder)) return [];
        const kind = /--type=[\w-]+|[\w-]+\.(ts|m?js)/.exec(command)?.[0] ?? "browser";
        return {
          pid: Number(id),
          kind,
          megabytes: memoryOf(Number(id)).pss,
        };
      } catch {
        // The process has exited meanwhile.
        return [];
      }
    });
}
