import { parseArgs } from "node:util";
import { hasDatabaseIn } from "../database.ts";
import { openServiceParts } from "../service-parts.ts";

const USAGE = "Usage: npm run cloud -- restore --data <folder> --email <address>";

/**
 * Takes back the deletion of an account in a service's folder, also while that runs. Returns or throws the message for
 * the operator.
 */
export function runRestoreCommand(args: string[]): string {
  const text = { type: "string" } as const;
  const { data, email } = parseArgs({ args, options: { data: text, email: text } }).values;
  if (!data || !email) throw new Error(USAGE);
  // A mistyped folder would become a new service's.
  if (!hasDatabaseIn(data)) throw new Error(`No service keeps its data in ${data}`);
  const { deletions, database } = openServiceParts(data);
  try {
    const address = deletions.takeBack(email.trim());
    return `The account of ${email.trim()} stays. Its user can log in again as ${address}.`;
  } finally {
    database.close();
  }
}
