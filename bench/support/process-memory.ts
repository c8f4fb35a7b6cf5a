import { readdirSync, readFileSync } from "node:fs";

export interface ProcessMemory {
  pid: number;
  /** The script, or the kind of a browser's process. */
  kind: string;
  /** Memory that no file backs, in megabytes. What related processes share of it is divided among them. */
  own: number;
  /** The loaded part of programs, libraries and other mapped files, in megabytes for each mapped section. */
  files: Map<string, number>;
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
        const summary = read("smaps_rollup");
        const own = megabytes(summary, "Pss_Anon") + megabytes(summary, "Pss_Shmem");
        return { pid: Number(id), kind, own, files: mappedFiles(read("smaps")) };
      } catch {
        // The process has exited meanwhile.
        return [];
      }
    });
}

/**
 * What the processes take together, in megabytes. Their files count once, and in full even if other programs have
 * loaded them, too: the system's own figures shrink with every other browser that runs on the machine.
 */
export function totalMemory(processes: ProcessMemory[]): number {
  const files = new Map<string, number>();
  for (const [section, size] of processes.flatMap((process) => [...process.files]))
    files.set(section, Math.max(size, files.get(section) ?? 0));
  return sum(processes.map(({ own }) => own)) + sum([...files.values()]);
}

const sum = (values: number[]) => values.reduce((total, value) => total + value, 0);

const megabytes = (text: string, name: string): number =>
  Number(new RegExp(`^${name}:\\s+(\\d+)`, "m").exec(text)![1]) / 1024;

function mappedFiles(maps: string): Map<string, number> {
  const files = new Map<string, number>();
  for (const section of maps.split(/^(?=[\da-f]+-[\da-f]+ )/m)) {
    const [, place, path] = /^\S+ \S+ (\S+ \S+ \d+) +(\/.*)$/m.exec(section) ?? [];
    // These are shared memory, which belongs to the processes.
    if (!place || /^\/(memfd:|dev\/|SYSV)/.test(path!)) continue;
    files.set(place, megabytes(section, "Rss") - megabytes(section, "Anonymous"));
  }
  return files;
}
