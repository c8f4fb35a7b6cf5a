import { spawn } from "node:child_process";
import type { ExecResult } from "#shared/connecting/service-provider.ts";

export interface CommandLine {
  file: string;
  args: string[];
  env: NodeJS.ProcessEnv;
  cwd: string;
  /** Runs `file` as a command line through this shell. */
  shell?: string;
}

const LIMIT_MS = 5000;
/** The exit status of a command that timed out. */
const TIMED_OUT = 124;
const MAX_OUTPUT_BYTES = 64 * 1024 * 1024;

/** Runs one command to its end. Never rejects: a command that could not be started counts as failed. */
export function runCommand({ file, args, ...options }: CommandLine): {
  completion: Promise<ExecResult>;
  kill(): void;
} {
  const hasGroups = process.platform !== "win32";
  const child = spawn(file, args, { ...options, detached: hasGroups, stdio: ["ignore", "pipe", "pipe"] });
  const kill = () => {
    // Kill the whole process group, or the shell's children would keep running.
    if (child.pid && hasGroups) {
      try {
        process.kill(-child.pid, "SIGKILL");
      } catch {
        // The process has already exited.
      }
    } else {
      child.kill();
    }
    // Other processes may hold the pipes open.
    child.stdout.destroy();
    child.stderr.destroy();
  };

  const completion = new Promise<ExecResult>((resolve) => {
    let isTooLate = false;
    const limit = setTimeout(() => {
      isTooLate = true;
      kill();
    }, LIMIT_MS);
    const output = gather(child.stdout, kill);
    const errors = gather(child.stderr, kill);
    const finish = (exitCode: number, message = "") => {
      clearTimeout(limit);
      const data = exitCode === 0 ? output() : output() + errors() + message;
      resolve({ exitCode, data: data.replace(/\r?\n$/, "") });
    };
    child.on("error", (error) => finish(1, error.message));
    child.on("close", (status) => finish(isTooLate ? TIMED_OUT : (status ?? 1)));
  });
  return { completion, kill };
}

function gather(stream: NodeJS.ReadableStream, onTooMuch: () => void): () => string {
  const chunks: Buffer[] = [];
  let bytes = 0;
  stream.on("data", (chunk: Buffer) => {
    chunks.push(chunk);
    bytes += chunk.length;
    if (bytes > MAX_OUTPUT_BYTES) onTooMuch();
  });
  return () => Buffer.concat(chunks).toString();
}
