/*
 * Provides the services that the wizard's machine invokes: two have a source parsed, and one
 * stores the ticked entities. The first two share one parse request; reading reports its start and
 * its failures, while decrypting judges the passphrase by the passwords that stay closed. Errors
 * are passed on to the machine, which picks the next state by them. The save sends its own
 * notices, as it can outlast the wizard.
 */
import { fromPromise } from "xstate";
import { analytics } from "#shared/actions/analytics.ts";
import type { Action } from "#shared/actions/create-action.ts";
import { importEntities } from "#shared/actions/entities.ts";
import { parseImportSource } from "#shared/actions/import.ts";
import { dispatchRequest, type WorkflowRunner } from "#shared/actions/requests.ts";
import { ImportFileError, InvalidPassphrase } from "#shared/import/import-errors.ts";
import type { RawEntities } from "#shared/import/raw-entities.ts";
import { PERSONAL_VAULT_TARGET_STATE } from "#shared/records/vault.ts";
import { markLocal } from "#shared/relay/mark-local.ts";
import { selectPersonalVault } from "#shared/state/vaults.ts";
import { failureNotice } from "../base/snacks/failure-notice.ts";
import { countClosedPasswords, type ImportContext, selectedTreeOf } from "./import-context.ts";
import { describeSaveFailure, importNotice } from "./import-notice.ts";

export interface ImportSurroundings {
  runner: WorkflowRunner;
  dispatch(action: Action): unknown;
  /** For usage reports. */
  importOrigin: "Import Config Dialog" | "Import During Onboarding";
}

/** The wizard's requests to the background process, and their reports. */
export function importServices({ runner, dispatch, importOrigin }: ImportSurroundings) {
  function report(event: string, { importSource: source, file }: ImportContext, properties?: object) {
    // SSH read without a file is reported as "SSH Folder", with a file as "SSH Config".
    const importSource = source.importName === "ssh" && !file ? "SSH Folder" : source.reportName;
    dispatch(analytics(event, { importOrigin, importSource, ...properties }));
  }
  function parse({ importSource: { importName }, file, passphrase }: ImportContext) {
    // Takes the last dot and what follows, if something stands before it: "hosts.old.csv" gives
    // ".csv", while ".hosts" and "config" give an empty text. Upper case is kept.
    const fileExtension = file?.name.match(/(?<=.)\.[^.]*$/)?.[0] ?? "";
    const input = { importName, rawInput: file?.bytes, fileExtension, passphrase };
    return dispatchRequest(runner, parseImportSource, input);
  }

  return {
    read: fromPromise<RawEntities, ImportContext>(({ input: context }) => {
      report("importStarted", context);
      return parse(context).catch((error) => {
        if (error instanceof ImportFileError)
          report("importFailed", context, { reason: error.name, fileExtension: error.fileExtension });
        // Thrown on so that the machine can tell a passphrase error from a bad file.
        throw error;
      });
    }),

    /** A passphrase is wrong if it opens none of the passwords that were closed. */
    decrypt: fromPromise<RawEntities, ImportContext>(async ({ input: context }) => {
      // This is 0 if the first reading yielded no tree, as with a file encrypted as a whole. The
      // check below is then skipped, and a wrong passphrase has to show as an error of the parse
      // itself.
      const closedBefore = countClosedPasswords(context.rawEntities);
      const tree = await parse(context);
      // With 3 closed before, 3 after means a wrong passphrase, but 2 after is accepted and the
      // rest stay closed.
      if (closedBefore > 0 && countClosedPasswords(tree) >= closedBefore) throw new InvalidPassphrase();
      return tree;
    }),

    /** The user learns the outcome also if they have closed the wizard meanwhile. */
    persistSelected: fromPromise<void, ImportContext>(async ({ input: context, signal }) => {
      // From here on only the ticked entities count, also for the notice and the tags in the
      // report.
      const entities = selectedTreeOf(context);
      const request = {
        wizardID: context.wizardID,
        entities,
        group: null,
        targetState: PERSONAL_VAULT_TARGET_STATE,
      };
      // The signal isn't handed to the request, so leaving the wizard doesn't call it back. The
      // rethrow skips the success steps below and brings a running machine to its failure state.
      const counts = await dispatchRequest(runner, importEntities, request).catch((failure) => {
        const { reason, outcome } = describeSaveFailure(failure);
        if (signal.aborted) dispatch(failureNotice("Import failed", `${reason} ${outcome}`));
        throw failure;
      });
      dispatch(markLocal(selectPersonalVault()));
      dispatch(importNotice(counts, entities));
      // Tags are counted from what was sent, the other imported entities from what the save
      // returned.
      report("importCompleted", context, {
        numberOfImportedHosts: counts.numberOfHosts,
        numberOfImportedGroups: counts.numberOfGroups,
        numberOfImportedTags: entities.tags.length,
        numberOfImportedKeys: counts.numberOfKeys,
        numberOfImportedPortForwardingRules: counts.numberOfPFRules,
        numberOfImportedSnippets: counts.numberOfSnippets,
        numberOfIgnoredKeys: counts.numberOfIgnoredKeys,
        numberOfIgnoredSubconfigs: entities.numberOfIgnoredSubconfigs ?? 0,
      });
    }),
  };
}
