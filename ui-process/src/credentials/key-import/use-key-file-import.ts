import { useDispatch } from "react-redux";
import { loadFromBridge } from "#page-bridge/load-from-bridge.ts";
import { analytics } from "#shared/actions/analytics.ts";
import type { ImportedKey } from "#shared/bridge-modules.ts";
import { KEYS_MODULE } from "#shared/channels.ts";
import { logger } from "#shared/logger/logger.ts";
import { pathOfFile } from "../../base/desktop/path-of-file.ts";
import { requestErrorDialog } from "../../base/dialogs/promised-dialogs.ts";

interface KeyImportOptions {
  /** The label that the key is to have instead of the file's name. */
  label?: string;
  /** Where the import happens, for analytics: by the file dialog, and by a drop. */
  importOrigin: string;
  screen: string;
  onKey: (key: ImportedKey) => unknown;
  /** For a file that holds no key. Without it, such a file is a failure like any other. */
  onNoKey?: () => void;
}

const oneKey = {
  numberOfImportedHosts: 0,
  numberOfImportedPortForwardingRules: 0,
  numberOfImportedKeys: 1,
  numberOfImportedSnippets: 0,
  numberOfImportedGroups: 0,
  numberOfIgnoredKeys: 0,
  numberOfIgnoredSubconfigs: 0,
};

/** Imports a key from a file that the user picks or drops, and tells them if that fails. */
export function useKeyFileImport({ label, importOrigin, screen, onKey, onNoKey }: KeyImportOptions) {
  const dispatch = useDispatch();
  const keys = loadFromBridge(KEYS_MODULE);

  async function importFrom(chosen: Promise<string | undefined>, success: ReturnType<typeof analytics>) {
    try {
      const path = await chosen;
      if (!path) return;
      const key = await keys.readSshKeyFromFile(path, label);
      if (!key) return await (onNoKey ?? showFailure)();
      await onKey(key);
      dispatch(success);
    } catch (error) {
      logger.exception("A key file could not be imported", error);
      await showFailure();
    }
  }

  return {
    importKey(): void {
      const origin = { importOrigin, importSource: "Key File" };
      dispatch(analytics("importStarted", origin));
      void importFrom(keys.chooseKeyFile(), analytics("importCompleted", { ...origin, ...oneKey }));
    },
    dropKey(file: File): void {
      // What is dragged out of a web page has no path.
      const path = pathOfFile(file).catch(() => undefined);
      void importFrom(path, analytics("sshKeyDraggedAndDropped", { onScreen: screen }));
    },
  };
}

const showFailure = () =>
  requestErrorDialog({
    title: "Import key failed",
    message: "There was a problem in the key import process",
  });
