/*
 * A toolbar button that has a known hosts file read through the bridge, stores its entries by way
 * of the workflow runner and tells the user the outcome. Success ends in a timed notice and
 * failure in an error dialog, each with its analytics event.
 */
import { useState } from "react";
import { useDispatch } from "react-redux";
import { loadFromBridge } from "#page-bridge/load-from-bridge.ts";
import { analytics } from "#shared/actions/analytics.ts";
import { importKnownHosts } from "#shared/actions/entities.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import { WINDOWS_MODULE } from "#shared/channels.ts";
import { failureOf } from "#shared/failure.ts";
import { markLocal } from "#shared/relay/mark-local.ts";
import { addLocalSnackNotification } from "#shared/state/snacks.ts";
import { selectPersonalVault } from "#shared/state/vaults.ts";
import { requestErrorDialog } from "../base/dialogs/promised-dialogs.ts";
import { useWorkflows } from "../base/window/common-providers.tsx";
import { ImportIcon, pluralize, ToolbarButton } from "../kit/index.ts";
import { countKnownHosts } from "./known-host-actions.ts";

const NOTICE_MS = 8000;
const source = "Known Hosts";
/**
 * Completes the analytics event with zeros for the kinds of record that this import does not
 * bring.
 */
const nothingElse = { groups: 0, snippets: 0, keys: 0, portForwardingRules: 0 };

/**
 * 3 added and 1 hashed give "Imported 3 known hosts. Skipped 1 hashed line." Zero added needs its
 * own sentence, as `countKnownHosts(0)` is empty.
 */
function describeImport(added: number, hashedLines: number): string {
  const imported = added > 0 ? `Imported ${countKnownHosts(added)}.` : "No new known hosts were found.";
  if (hashedLines === 0) return imported;
  return `${imported} Skipped ${hashedLines} hashed ${pluralize("line", hashedLines)}.`;
}

export function KnownHostsImportButton() {
  const dispatch = useDispatch();
  const runner = useWorkflows();
  const [isStoring, setStoring] = useState(false);

  const importFile = async () => {
    dispatch(analytics("importStarted", { source, origin: "Import Known Hosts From Toolbar" }));
    try {
      const file = await loadFromBridge(WINDOWS_MODULE).readKnownHostsFile();
      // Without a file the import ends quietly: `importStarted` has been sent, but neither a
      // completion nor a failure follows.
      if (!file) return;
      // Set only now, so the button shows no progress while the file is still being read.
      setStoring(true);
      const added = await dispatchRequest(runner, importKnownHosts, file.entries);
      dispatch(analytics("importCompleted", { source, hosts: added, ...nothingElse }));
      dispatch(markLocal(selectPersonalVault()));
      dispatch(
        addLocalSnackNotification({
          id: crypto.randomUUID(),
          createdAt: new Date(),
          timer: NOTICE_MS,
          variant: "message",
          type: added > 0 ? "success" : "info",
          message: describeImport(added, file.hashedLines),
        }),
      );
    } catch (error) {
      dispatch(analytics("importFailed", { source, reason: "Error", fileExtension: "" }));
      // Errors from reading and from storing both end up here. `||` also replaces an empty
      // message, which `??` would let through.
      const message = failureOf(error).message || "The known hosts could not be stored.";
      // Not awaited, so the progress on the button ends while the dialog is still open.
      void requestErrorDialog({ title: "Import failed", message });
    } finally {
      setStoring(false);
    }
  };

  return (
    <ToolbarButton leftIcon={<ImportIcon />} progress={isStoring} onClick={importFile}>
      Import
    </ToolbarButton>
  );
}
