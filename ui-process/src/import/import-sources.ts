/*
 * Holds the table of sources that an import can come from, and puts them in order for the dialog
 * and for the welcome screen. The platform is read once, when the module loads, and decides
 * labels, icons, order and which sources need no file. The ordered lists hold the table's own
 * objects, not copies.
 */
import {
  mdiConsole,
  mdiFileCogOutline,
  mdiFileDelimitedOutline,
  mdiFolderKeyOutline,
  mdiMonitorMultiple,
  mdiShieldKeyOutline,
} from "@mdi/js";
import { getEnvironment } from "#shared/environment/environment.ts";
import type { ImportName } from "#shared/import/import-input.ts";
import { createPathIcon, type Icon } from "../kit/index.ts";

export interface ImportSource {
  importName: ImportName;
  displayName: string;
  /** For usage reports. */
  reportName: string;
  icon: Icon;
  /** The source lies at a known place on this system, so the user is not asked for a file. */
  isReadDirectly: boolean;
  /** The usual endings of its files. */
  extensions: string[];
}

const iconOf = (path: string) => createPathIcon("ImportSourceIcon", path, 20);
const isWindows = getEnvironment().platform === "win";

/**
 * The Record type makes the compiler demand an entry for each ImportName. Key and importName must
 * agree, as the parse request sends the latter. On Windows PuTTY is read directly and SSH needs a
 * file; elsewhere it is the other way round.
 */
export const importSources: Record<ImportName, ImportSource> = {
  ssh: {
    importName: "ssh",
    displayName: isWindows ? "ssh_config" : "~/.ssh",
    reportName: "SSH Config",
    icon: iconOf(isWindows ? mdiFileCogOutline : mdiFolderKeyOutline),
    isReadDirectly: !isWindows,
    extensions: [],
  },
  csv: {
    importName: "csv",
    displayName: "CSV",
    reportName: "CSV",
    icon: iconOf(mdiFileDelimitedOutline),
    isReadDirectly: false,
    extensions: ["csv"],
  },
  secureCrt: {
    importName: "secureCrt",
    displayName: "SecureCRT",
    reportName: "SecureCRT",
    icon: iconOf(mdiShieldKeyOutline),
    isReadDirectly: false,
    extensions: ["xml"],
  },
  putty: {
    importName: "putty",
    displayName: "PuTTY",
    reportName: "PuTTY",
    icon: iconOf(mdiMonitorMultiple),
    isReadDirectly: isWindows,
    extensions: ["reg"],
  },
  mobaXTerm: {
    importName: "mobaXTerm",
    displayName: "MobaXterm",
    reportName: "MobaXterm",
    icon: iconOf(mdiConsole),
    isReadDirectly: false,
    extensions: ["ini", "mxtsessions", "mobaconf"],
  },
};

/**
 * A name missing from the array for the current platform is simply not offered, as with CSV in the
 * welcome list.
 */
const inOrder = (onWindows: ImportName[], elsewhere: ImportName[]) =>
  (isWindows ? onWindows : elsewhere).map((name) => importSources[name]);

export const dialogSources = inOrder(
  ["putty", "mobaXTerm", "csv", "secureCrt", "ssh"],
  ["ssh", "csv", "secureCrt", "putty", "mobaXTerm"],
);

/** A newcomer is offered the programs that already hold their connections. */
export const welcomeSources = inOrder(
  ["putty", "mobaXTerm", "secureCrt", "ssh"],
  ["ssh", "putty", "mobaXTerm", "secureCrt"],
);

/**
 * The endings carry no dot. MobaXterm gets a filter with its three endings and then "All files".
 */
export function fileFiltersOf({ displayName, extensions }: ImportSource) {
  // SSH has no usual ending, so an empty filter is avoided and "All files" stands alone.
  const usual = extensions.length > 0 ? [{ name: `${displayName} files`, extensions }] : [];
  return [...usual, { name: "All files", extensions: ["*"] }];
}
