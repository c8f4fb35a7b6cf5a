import { put } from "typed-redux-saga";
import { analytics } from "#shared/actions/analytics.ts";
import type { Workflow } from "#shared/actions/requests.ts";
import type { ChangeVaultRequest } from "#shared/actions/vaults.ts";
import { UserCancelDialogueError } from "#shared/errors.ts";
import { logger } from "#shared/logger/logger.ts";
import {
  type ConflictResolutions,
  type Transferable,
  unmarshalEntity,
  VaultRightsError,
  type VaultTargetState,
} from "#shared/vaults/transfer.ts";
import { readAgain } from "../records/stored-records.ts";
import { affectsUnsharedEntities, analyzeTransferConflicts } from "./transfer/analyze-transfer-conflicts.ts";
import { refuseWithoutRights } from "./transfer/refuse-without-rights.ts";
import type { TransferContext } from "./transfer/transfer-context.ts";
import {
  copyEntitiesToVault,
  makeContext,
  moveEntitiesToVault,
  offerToUndoTransfer,
  type TransferServices,
} from "./vault-transfers.ts";
import { WizardDialog } from "./wizard-dialog.ts";

/** Asks what has to be asked, then moves or copies. Gives the new versions of the records, or their copies. */
export function* runChangeVaultWizard(
  services: TransferServices,
  request: ChangeVaultRequest,
  windowId: number,
): Workflow<Transferable[]> {
  const { wizardID, operation, source } = request;
  const dialog = new WizardDialog(request, windowId);
  try {
    const changed = yield* askAndTransfer(services, request, dialog);
    if (changed.length === 0) return changed;
    yield* dialog.showSuccess();
    const entity = changed.length === 1 ? changed[0]!.nameInAnalytic : undefined;
    yield* put(
      analytics("changeVaultCompleted", {
        changeVaultAction: operation,
        wizardID,
        entity,
        changeVaultSource: source,
      }),
    );
    return changed;
  } catch (error) {
    const isExpected = error instanceof UserCancelDialogueError || error instanceof VaultRightsError;
    if (!isExpected) logger.exception("Failed to change vault", error);
    throw error;
  } finally {
    yield* dialog.close();
  }
}

function* askAndTransfer(
  services: TransferServices,
  request: ChangeVaultRequest,
  dialog: WizardDialog,
): Workflow<Transferable[]> {
  const { wizardID, operation, cancelable } = request;
  const { store } = services;
  const isMove = operation === "Move";
  const context = yield* makeContext(services, request.targetState);
  const selected = request.entities.filter((entity) => !context.target.holds(entity)).map(unmarshalEntity);
  if (selected.length === 0) return [];
  refuseWithoutRights(
    selected.filter(({ entityName }) => isMove || entityName !== "snippet"),
    context,
  );

  const targetState: VaultTargetState = { ...request.targetState, credentials_mode: null };
  if (!context.target.isPersonal && selected.some((record) => affectsUnsharedEntities(store, record))) {
    yield* put(
      analytics("credentialsSharingOptionChosen", { credentialsSharingMode: "No credentials", wizardID }),
    );
    targetState.credentials_mode = yield* dialog.runWizardStep("select_credentials_mode");
  }
  // While the user was asked, the records may have been edited or deleted. Nor has the window heard yet of what another
  // device has just changed. A form stores what was typed before it asks for a move.
  const current = () => readAgain(store, selected);
  const resolutions = isMove
    ? yield* resolveTransferConflicts(current(), yield* makeContext(services, targetState), dialog, wizardID)
    : undefined;
  if (cancelable && !dialog.wasShown) {
    yield* offerToUndoTransfer(dialog.windowId, isMove ? "Moving" : "Copying", selected, targetState);
  }
  if (!isMove) return yield* copyEntitiesToVault(services, current(), targetState);
  return yield* moveEntitiesToVault(services, current(), targetState, {
    ...resolutions,
    targetGroup: request.targetGroup,
  });
}

function* resolveTransferConflicts(
  selected: readonly Transferable[],
  context: TransferContext,
  dialog: WizardDialog,
  wizardID: string,
): Workflow<ConflictResolutions> {
  const { backReferences, hasConflicts, unresolvableRules } = analyzeTransferConflicts(selected, context);
  // Unasked, only what the user has chosen moves, also if it comes to need more during the wait for an "Undo".
  const resolutions: ConflictResolutions = { resolution: "Copy", pfRuleResolution: "Move" };
  if (hasConflicts) {
    const { host, snippet, sshKey, identity } = backReferences;
    const counts = {
      wizardID,
      dependencyHosts: host.length,
      dependencySnippets: snippet.length,
      dependencyKeys: sshKey.length,
      dependencyIdentities: identity.length,
    };
    yield* put(analytics("dependencyScreenOpened", counts));
    resolutions.resolution = yield* reportAnswer(
      dialog.runWizardStep("resolve_conflicts", backReferences),
      (dependencyResolution) => analytics("dependencyResolutionChosen", { ...counts, dependencyResolution }),
    );
  }
  const portForwarding =
    resolutions.resolution === "Copy" ? unresolvableRules : backReferences.portForwarding;
  if (portForwarding.length > 0) {
    yield* put(analytics("portForwardingLinksScreenOpened", { wizardID }));
    resolutions.pfRuleResolution = yield* reportAnswer(
      dialog.runWizardStep("resolve_port_forwarding_conflicts", { ...backReferences, portForwarding }),
      (portForwardingLinkResolution) =>
        analytics("portForwardingLinksResolutionChosen", { wizardID, portForwardingLinkResolution }),
    );
  }
  return resolutions;
}

function* reportAnswer<Answer extends string>(
  step: Workflow<Answer>,
  eventOf: (answer: string) => ReturnType<typeof analytics>,
): Workflow<Answer> {
  let answer: Answer | undefined;
  try {
    answer = yield* step;
    return answer;
  } finally {
    yield* put(eventOf(answer ?? "Cancel"));
  }
}
