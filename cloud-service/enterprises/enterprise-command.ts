/*
 * Carries out the operator's command that creates or updates an enterprise, writing straight into
 * the service's database file. It checks the arguments, place and logo before it opens the
 * database, so wrong input leaves the file untouched. Success comes back as a sentence to print,
 * and failure as a thrown error.
 */
import { readFileSync } from "node:fs";
import { extname } from "node:path";
import { parseArgs } from "node:util";
import { EMPTY_LOCATION } from "#shared/state/enterprise-plan.ts";
import { openDatabaseIn } from "../database.ts";
import { saveEnterprise } from "./enterprises.ts";
import { findPlace } from "./places.ts";

const USAGE =
  "Usage: npm run cloud -- enterprise --data <folder> --name <name> --domain <domain> [--logo <file>] [--place <city>]";
/**
 * 204,800 bytes, measured on the file before base64 makes it about a third longer.
 */
const LOGO_BYTES = 200 * 1024;
const imageTypes: Partial<Record<string, string>> = {
  ".png": "png",
  ".jpg": "jpeg",
  ".jpeg": "jpeg",
  ".webp": "webp",
  ".gif": "gif",
  ".svg": "svg+xml",
};

/** Makes an enterprise in a service's folder, also while that runs. Returns or throws the message for the operator. */
export function runEnterpriseCommand(args: string[]): string {
  const text = { type: "string" } as const;
  const { values } = parseArgs({
    args,
    options: { data: text, name: text, domain: text, logo: text, place: text },
  });
  const [name, domain] = [values.name?.trim(), values.domain?.trim().toLowerCase()];
  if (!values.data || !name || !domain) throw new Error(USAGE);
  if (!/^[^\s@/]+$/.test(domain)) throw new Error("The domain is what follows the @ in people's addresses.");
  // Without a place the empty location is stored; a place that is not found gives undefined and is
  // refused below.
  const location = values.place ? findPlace(values.place)?.location : EMPTY_LOCATION;
  if (!location) throw new Error(`No town is called "${values.place}".`);
  const logo = values.logo ? readLogo(values.logo) : "";
  const database = openDatabaseIn(values.data);
  try {
    saveEnterprise(database, { name, domain, logo, location });
  } finally {
    database.close();
  }
  // An empty location text adds nothing; otherwise the sentence ends like "belong to Acme (Berlin,
  // Germany)."
  return `Confirmed addresses at ${domain} now belong to ${name}${location.text && ` (${location.text})`}.`;
}

/**
 * The type follows from the file's extension in any case, and the content is not examined.
 */
function readLogo(file: string): string {
  const type = imageTypes[extname(file).toLowerCase()];
  if (!type) throw new Error(`The logo must be one of: ${Object.keys(imageTypes).join(", ")}.`);
  const picture = readFileSync(file);
  if (picture.length > LOGO_BYTES) throw new Error("The logo may have 200 KB at most.");
  return `data:image/${type};base64,${picture.toString("base64")}`;
}
