import { findFaults } from "../checks.ts";
import { logger } from "../logger/logger.ts";
import {
  type CollectedEnvironment,
  type EnvironmentInfo,
  environmentFields,
  inferDetailsAboutEnv,
} from "./environment-info.ts";

const ENVIRONMENT_ARGUMENT_NAME = "--vellmar-environment";
export const ENVIRONMENT_ARGUMENT_FULL_PREFIX = `${ENVIRONMENT_ARGUMENT_NAME}=`;

let source: () => CollectedEnvironment = getEnvironmentInfoFromProcessArgument;
let environment: EnvironmentInfo | undefined;

/** The facts about this installation; one unchanging record in every process. */
export function getEnvironment(): EnvironmentInfo {
  if (!environment) {
    environment = inferDetailsAboutEnv(source());
    logger.setTag("installSource", environment.installSource);
  }
  return environment;
}

/**
 * Sets the source of this process's facts, if that is not its arguments: main collects them, and a page gets them
 * with its boot data.
 */
export function provideEnvironment(collect: () => CollectedEnvironment): void {
  source = collect;
  environment = undefined;
}

/** The argument that tells a child process what main has collected. */
export function environmentArgument(collected: CollectedEnvironment): string {
  const { brotliCompressSync } = process.getBuiltinModule("node:zlib");
  return ENVIRONMENT_ARGUMENT_FULL_PREFIX + brotliCompressSync(JSON.stringify(collected)).toString("base64");
}

export function getEnvironmentInfoFromProcessArgument(args = process.argv): CollectedEnvironment {
  const argument = args.find((each) => each.startsWith(ENVIRONMENT_ARGUMENT_FULL_PREFIX));
  if (argument === undefined) throw new Error(`Environment argument ${ENVIRONMENT_ARGUMENT_NAME} not found`);
  const value = argument.split(ENVIRONMENT_ARGUMENT_FULL_PREFIX)[1];
  if (!value) throw new Error(`Environment argument ${ENVIRONMENT_ARGUMENT_NAME}'s value is empty`);
  const { brotliDecompressSync } = process.getBuiltinModule("node:zlib");
  return deserializeEnv(brotliDecompressSync(Buffer.from(value, "base64")).toString("utf8"));
}

/** An invalid record throws in development; in production it is reported and used anyway. */
function deserializeEnv(text: string): CollectedEnvironment {
  const record: CollectedEnvironment = JSON.parse(text);
  const fields = environmentFields[record.platform];
  const faults = fields ? findFaults(fields, record) : ["platform"];
  if (faults.length === 0) {
    // What main has derived from the facts, each process derives for itself.
    const collected = Object.entries(record).filter(([name]) => name in fields);
    return Object.fromEntries(collected) as unknown as CollectedEnvironment;
  }
  const error = new Error(`The environment record has invalid fields: ${faults.join(", ")}`);
  if (record.isDev) throw error;
  logger.exception(error.message, error, {
    contexts: {
      "env-object": record,
      "env-issues": Object.fromEntries(faults.map((name) => [name, ["Invalid value"]])),
    },
  });
  return record;
}

export type { CollectedEnvironment, EnvironmentInfo } from "./environment-info.ts";
