import { put, select, takeEvery } from "typed-redux-saga";
import { logout } from "#shared/actions/account.ts";
import { closeDialog } from "#shared/actions/dialogs.ts";
import { serveRequests, type Workflow } from "#shared/actions/requests.ts";
import { changeVault, moveToVault } from "#shared/actions/vaults.ts";
import { changeVaultWizardRemoved } from "#shared/state/change-vault-wizards.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { type Transferable, unmarshalEntity } from "#shared/vaults/transfer.ts";
import { readAgain } from "../records/stored-records.ts";
import { runChangeVaultWizard } from "./change-vault-wizard.ts";
import { TransferCopiesStore } from "./transfer/transfer-copies-store.ts";
import { moveEntitiesToVault, offerToUndoTransfer, type TransferServices } from "./vault-transfers.ts";

const FIRST_PRIMARY_WINDOW_ID = 3;

type Answer = { entities: Transferable[] };

/** Serves the requests that move or copy records to another vault. */
export function* serveVaultChanges({
  store,
  settings,
}: Pick<TransferServices, "store" | "settings">): Workflow {
  const services = { store, settings, copiesStorage: new TransferCopiesStore() };
  yield* takeEvery(logout.success, () => services.copiesStorage.clear());

  yield* serveRequests(changeVault, function* (request, { meta }): Workflow<Answer> {
    return {
      entities: yield* runChangeVaultWizard(services, request, meta?.windowId ?? FIRST_PRIMARY_WINDOW_ID),
    };
  });

  yield* serveRequests(
    moveToVault,
    function* ({ entities, targetState, cancelable, conflictResolutions }, { meta }): Workflow<Answer> {
      const selected = entities.map(unmarshalEntity);
      if (cancelable) yield* offerToUndoTransfer(meta?.windowId, "Moving", selected, targetState);
      // The window may not have heard yet of what another device has changed.
      const current = readAgain(store, selected);
      return { entities: yield* moveEntitiesToVault(services, current, targetState, conflictResolutions) };
    },
  );

  // A background process that has died has left its dialogs waiting.
  for (const wizardID of Object.keys(yield* select((state: RootState) => state.changeVaultWizards))) {
    yield* put(closeDialog(wizardID));
    yield* put(changeVaultWizardRemoved(wizardID));
  }
}
