/*
 * Shows the panel of the team's MultiKey: a user name that saves itself while it is edited, and
 * the members' keys, which are requested when the panel opens. The component only draws, while
 * `useMultiKeyForm` holds the form, the state of the request and the two ways to save the keys.
 * Both of these request the keys again first, so the table's state changes with them too. If the
 * request fails they use the list in the store, and if that is empty they save nothing.
 */
import { useEffect, useState } from "react";
import { useSelector, useStore } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { setSnippet } from "#shared/actions/entities.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import { MultiKey } from "#shared/records/multi-key.ts";
import { Snippet } from "#shared/records/snippet.ts";
import { UNKNOWN_DEFAULT_TEAM_VAULT_TARGET_STATE } from "#shared/records/vault.ts";
import { allSnippetsSelector } from "#shared/state/entity-selectors.ts";
import {
  authorizedKeysSelector,
  exportMultiKeySnippetWasCreated,
  exportMultiKeySnippetWasUpdated,
  updateTeamMultiKeyUsername,
} from "#shared/state/multi-key.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { canEditDefaultTeamVaultDataSelector, canEditVaultDataSelector } from "#shared/state/vaults.ts";
import { saveToFile } from "../../base/desktop/save-to-file.ts";
import { requestErrorDialog } from "../../base/dialogs/promised-dialogs.ts";
import { failureNotice } from "../../base/snacks/failure-notice.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { MultiKeyDeprecationNotice } from "../../connection-flow/pages/notice-pages.tsx";
import {
  FormPanel,
  FormSection,
  SaveFailure,
  SavingStatusBadge,
  useAutosaveEntityForm,
} from "../../forms/index.ts";
import { SnippetIcon } from "../../kit/icons/interface-icons.tsx";
import { FormInputField, KeyExportIcon, Typography } from "../../kit/index.ts";
import { VaultByConfigPresenter } from "../../vaults/index.ts";
import { prepareMultikeyExportScript } from "../export/export-scripts.ts";
import { DownloadIcon } from "../keychain-icons.tsx";
import { FactRow, FailureHint, FormCardKeyProgress } from "../parts/status-cards.tsx";
import { fetchAuthorizedKeys, KEYS_NOT_FETCHED } from "./authorized-keys.ts";
import { MembersTable } from "./members-table.tsx";

/**
 * The label is also how an earlier export is found again. With another text here, the next export
 * would create a second snippet beside the old one.
 */
const EXPORT_MULTI_KEY_SNIPPET = "Export MultiKey";

interface MultiKeyPanelProps {
  multiKey: MultiKey;
  onClose: () => unknown;
  onExportToHost: () => void;
}

/** The team's user name, and the keys of its members' devices. */
export function MultiKeyPanel({ multiKey, onClose, onExportToHost }: MultiKeyPanelProps) {
  const { form, canEdit, status, onSaveAsSnippet, onSaveAsFile } = useMultiKeyForm(multiKey);
  // The table reads the store and not the result of the request. It is drawn only after a success,
  // so a list kept from before is not shown beside the failure hint, although an export may still
  // use it.
  const members = useSelector(authorizedKeysSelector);
  // An undefined status means that nothing is waiting to be saved. In any state but that and
  // "saved" the three exports are disabled, so none starts while the user name is still on its
  // way.
  const disabled = form.savingStatus !== undefined && form.savingStatus !== "saved";
  return (
    <FormPanel
      title="MultiKey"
      subtitle={<VaultByConfigPresenter input={UNKNOWN_DEFAULT_TEAM_VAULT_TARGET_STATE} variant="small" />}
      badge={<SavingStatusBadge status={form.savingStatus} />}
      notice={form.hasSaveFailed && <SaveFailure onRetry={() => form.saveFormInstantly().catch(() => {})} />}
      menuItems={[
        { name: "Export to host", icon: <KeyExportIcon />, disabled, handler: onExportToHost },
        { name: "Save as snippet", icon: <SnippetIcon />, disabled, handler: onSaveAsSnippet },
        { name: "Save as file", icon: <DownloadIcon />, disabled, handler: onSaveAsFile },
      ]}
      onClose={onClose}
    >
      <MultiKeyDeprecationNotice />
      <FormSection title="Team username:">
        <Typography variant="body2" color="secondary">
          {canEdit
            ? "This username will be used by the members of your team to connect to the shared hosts."
            : "This username will be used to connect to the shared hosts."}
        </Typography>
        {canEdit ? (
          <FormInputField {...form.field("username")} placeholder="Username" autoFocus />
        ) : (
          <FactRow name="Username">{multiKey.username}</FactRow>
        )}
      </FormSection>
      <FormSection title="MultiKey parameters:">
        <FactRow name="Key type">ECDSA</FactRow>
      </FormSection>
      <FormSection title="Keys:">
        <Typography variant="body2" color="secondary">
          The keys are generated separately on each device.
          <br />
          Private keys are never synced.
        </Typography>
        {status === "success" && <MembersTable members={members} />}
        {status === "loading" && <FormCardKeyProgress message="Fetching the keys..." />}
        {status === "error" && <FailureHint message={KEYS_NOT_FETCHED} />}
      </FormSection>
    </FormPanel>
  );
}

/**
 * Called once by the panel. The form and the requests for keys are independent of each other: a
 * failed request does not stop the user name from being saved.
 */
function useMultiKeyForm(multiKey: MultiKey) {
  const store = useStore<RootState>();
  const runner = useWorkflows();
  const canEdit = useSelector(canEditDefaultTeamVaultDataSelector);
  const [status, setStatus] = useState<"loading" | "success" | "error">("loading");
  const form = useAutosaveEntityForm({
    entity: multiKey,
    EntityClass: MultiKey,
    // Autosave needs both the right to edit the team's vault and a MultiKey that already has a
    // local id, so a record without one is not sent.
    getIsValidForSaving: ({ local_id }) => canEdit && local_id !== null,
    saveEntity: (entity) => dispatchRequest(runner, updateTeamMultiKeyUsername, entity),
  });

  async function fetchText(): Promise<string | undefined> {
    setStatus("loading");
    const { isFresh, text } = await fetchAuthorizedKeys(store, runner);
    // The status tells only whether the answer is fresh. After a failed request with a kept list
    // the panel shows the error, yet the text is still returned and can be saved.
    setStatus(isFresh ? "success" : "error");
    return text;
  }
  // Runs once, when the panel is mounted. `void` drops the promise, since React takes an effect's
  // return value for a cleanup function. The text is not needed here, only the status and the list
  // in the store.
  useEffect(() => void fetchText(), []);

  /** Without a list of keys, an empty text would replace a good file or snippet. */
  const withText = (save: (text: string) => void) => async () => {
    // Only undefined stops the save. A successful answer with no members still gives a text, which
    // is then saved.
    const text = await fetchText();
    if (text === undefined) store.dispatch(failureNotice("Nothing was saved", KEYS_NOT_FETCHED));
    else save(text);
  };

  const onSaveAsSnippet = withText((text) => {
    store.dispatch(analytics("createMultikeyExportScriptButtonPressed"));
    // Read after the request has ended, so that a snippet that was added or removed in the
    // meantime is taken into account.
    const state = store.getState();
    // A snippet with this label in a vault that the user may not edit is passed over, and a new
    // one is created instead.
    const existing = allSnippetsSelector(state).find(
      (snippet) => snippet.label === EXPORT_MULTI_KEY_SNIPPET && canEditVaultDataSelector(state, snippet),
    );
    const script = prepareMultikeyExportScript({ location: "~/.ssh", filename: "authorized_keys" }, text);
    // A found snippet keeps its other fields and gets only the new script. If none was found,
    // spreading undefined adds nothing, and the snippet starts from the label and script alone.
    dispatchRequest(
      runner,
      setSnippet,
      new Snippet({ ...existing, label: EXPORT_MULTI_KEY_SNIPPET, script }),
    ).then(
      () =>
        store.dispatch(
          (existing ? exportMultiKeySnippetWasUpdated : exportMultiKeySnippetWasCreated)(undefined),
        ),
      () => store.dispatch(failureNotice("The snippet could not be saved", "Please try again.")),
    );
  });

  const onSaveAsFile = withText((text) =>
    saveToFile("authorized_keys", text, (error) => {
      // The usage event is sent only once the callback reports no error. For the snippet it is
      // sent before the request.
      if (!error) return void store.dispatch(analytics("authorizedKeysDownloaded"));
      void requestErrorDialog({
        title: "Save Authorized Keys failed",
        message: "There was a problem in the authorized_keys save process",
      });
    }),
  );

  return { form, canEdit, status, onSaveAsSnippet, onSaveAsFile };
}
