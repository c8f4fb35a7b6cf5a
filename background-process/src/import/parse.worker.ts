import { parentPort, workerData } from "node:worker_threads";
import { encode } from "#shared/codec/codec.ts";
import type { ImportInput } from "#shared/import/import-input.ts";
import { attemptAsync } from "#shared/result.ts";
import { doParse } from "./do-parse.ts";

const outcome = encode(await attemptAsync(() => doParse(workerData as ImportInput)));
parentPort!.postMessage(outcome, [outcome.buffer]);
