import { once } from "node:events";
import { join } from "node:path";
import { Worker } from "node:worker_threads";
import { decode } from "#shared/codec/codec.ts";
import { environmentArgument, getEnvironment } from "#shared/environment/environment.ts";
import { UnsupportedFileFormat } from "#shared/import/import-errors.ts";
import type { ImportInput } from "#shared/import/import-input.ts";
import type { RawEntities } from "#shared/import/raw-entities.ts";
import type { Result } from "#shared/result.ts";

/** Reads a source as `doParse` does. Records are saved and synced meanwhile, however long a large file takes. */
export async function parseInWorker(input: ImportInput): Promise<RawEntities> {
  const worker = new Worker(join(import.meta.dirname, "parse.worker.ts"), {
    workerData: input,
    argv: [environmentArgument(getEnvironment())],
    execArgv: [],
  });
  // The worker fails for a file that needs more memory than there is.
  const [bytes] = await once(worker, "message").catch(() => {
    throw new UnsupportedFileFormat(input.fileExtension);
  });
  const outcome = decode(bytes) as Result<RawEntities, unknown>;
  if (!outcome.ok) throw outcome.error;
  return outcome.value;
}
