import { execFile } from "node:child_process";
import { mkdirSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";

interface LinkHandler {
  name: string;
  /** The program and its own arguments; the link follows them. */
  command: string[];
  icon: string;
  schemes: string[];
}

/**
 * Registers the program as the handler of these link schemes and adds it to the user's applications. On other
 * systems an installer does that.
 */
export async function registerLinkHandler({ name, command, icon, schemes }: LinkHandler): Promise<void> {
  if (process.platform !== "linux") return;
  const folder = join(process.env.XDG_DATA_HOME || join(homedir(), ".local/share"), "applications");
  const fileName = `${name.toLowerCase()}.desktop`;
  const types = schemes.map((scheme) => `x-scheme-handler/${scheme}`);
  const entry = `[Desktop Entry]
Type=Application
Name=${name}
Exec=${command.map(quote).join(" ")} %u
Icon=${icon}
Categories=Network;
MimeType=${types.join(";")};
`;
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, fileName), entry);
  await promisify(execFile)("xdg-mime", ["default", fileName, ...types]);
}

/** Quotes an argument as the desktop entry format requires. */
const quote = (part: string): string =>
  `"${part
    .replace(/["`$\\]/g, "\\$&")
    .replaceAll("%", "%%")
    .replaceAll("\\", "\\\\")}"`;
