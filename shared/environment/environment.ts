import { flattenError } from "zod/mini";
import { logger } from "../logger/logger.ts";
import {
  type CollectedEnvironment,
  collectedEnvironmentSchema,
  type EnvironmentInfo,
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
  const check = collectedEnvironmentSchema.safeParse(record);
  if (check.success) return check.data;
  if (record.isDev) throw check.error;
  logger.exception(check.error.message, check.error, {
    contexts: { "env-object": record, "env-issues": flattenError(check.error).fieldErrors },
  });
  return record;
}

export type { CollectedEnvironment, EnvironmentInfo } from "./environment-info.ts";
