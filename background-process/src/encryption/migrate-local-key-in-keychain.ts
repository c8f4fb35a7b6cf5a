import { logger } from "#shared/logger/logger.ts";
import type { SystemKeychain } from "./system-keychain.ts";

/**
 * In some package formats, the entry that an older build wrote can only be found by listing the key store. The
 * migration is retried at the next start unless it returns "migrated".
 */
export async function migrateLocalKeyInKeychain(
  keychain: SystemKeychain,
  account: string,
): Promise<"skipped" | "migrated" | "failed"> {
  try {
    if (await keychain.getPassword(account)) {
      logger.info("The current key is available, skipping migration");
      return "skipped";
    }
  } catch (error) {
    logger.exception("Can't get the current key, skipping migration", error);
    return "skipped";
  }
  logger.info("The current key is not found");

  let password: string | undefined;
  try {
    password = (await keychain.findCredentials()).find((entry) => entry.account === account)?.password;
  } catch (error) {
    logger.exception("Can't find the old key, skipping migration", error);
    return "skipped";
  }
  if (!password) {
    logger.info("The old key is not found, skipping migration");
    return "skipped";
  }

  try {
    await keychain.setPassword(account, password);
    logger.info("Migration successful");
    return "migrated";
  } catch (error) {
    logger.exception("Migration failed", error);
    return "failed";
  }
}
