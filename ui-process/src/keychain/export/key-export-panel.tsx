/*
 * Lets the user choose a host and the place of its key file, and exports the opened key there
 * through a login to that host. The key is first turned into a script builder by useExportedKey;
 * once that is ready and a host is chosen, the button opens a slider that logs in and runs the
 * built script. On success, attach links the key to the host where that is possible, and complete
 * closes the panel. The guard given to the screen asks before unsaved choices are dropped, until
 * isSettled says there is nothing left to lose.
 */
import { type Ref, useImperativeHandle, useState } from "react";
import { useSelector, useStore } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { deepEqual } from "#shared/deep-equal.ts";
import { keyPresenter, MultiKeyPresenter } from "#shared/records/presenters.ts";
import { attemptAsync } from "#shared/result.ts";
import { hostByIdSelector } from "#shared/state/entity-selectors.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { teamNameSelector } from "#shared/state/user.ts";
import type { UiState } from "../../app/window/create-store-for-ui.ts";
import { requestConfirmDialog } from "../../base/dialogs/promised-dialogs.ts";
import { failureNotice } from "../../base/snacks/failure-notice.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { currentEntityByPreviewSelector, FormPanel, FormSlider, FormStage } from "../../forms/index.ts";
import { SelectHostForm } from "../../hosts/forms/select-host-form.tsx";
import {
  Button,
  DownArrowIcon,
  defineStyles,
  FormCard,
  FormInputField,
  FormTooltip,
  InfoIcon,
  Tooltip,
  Typography,
} from "../../kit/index.ts";
import { VaultByConfigPresenter } from "../../vaults/index.ts";
import { EntityRow } from "../parts/entity-row.tsx";
import { FieldsCard } from "../parts/fields-card.tsx";
import { KeyTextField } from "../parts/key-text-field.tsx";
import { FailureHint } from "../parts/status-cards.tsx";
import type { LeaveGuard } from "../screen/use-guarded-slider.ts";
import { attachKey, whyKeyCannotBeAttached } from "./attach-key.ts";
import { DEFAULT_EXPORT_SCRIPT } from "./export-scripts.ts";
import { KeyExportConnectionView } from "./key-export-connection.tsx";
import { type ExportedKey, useExportedKey } from "./use-exported-key.ts";

const defaultValues = { location: ".ssh", filename: "authorized_keys", script: DEFAULT_EXPORT_SCRIPT };

const cancelQuestion = {
  title: "Do you want to cancel key export?",
  text: "Do you want to cancel key export and discard all changes?",
  confirmButtonTitle: "Cancel export",
  buttonColor: "destructive",
} as const;

const useStyles = defineStyles()({
  keyCard: { padding: 5 },
  hostField: { "& input": { cursor: "pointer" } },
  advanced: {
    display: "flex",
    alignItems: "center",
    justifyContent: "space-between",
    width: "100%",
    padding: 0,
    border: 0,
    background: "none",
    color: "var(--text-primary)",
    cursor: "pointer",
    "&[aria-expanded=true] svg": { transform: "rotate(180deg)" },
  },
  script: { paddingTop: 5, "&&& textarea": { lineBreak: "auto" } },
  hint: { display: "flex" },
});

interface KeyExportPanelProps {
  onClose: () => unknown;
  /** Takes the question that the screen asks before it closes or replaces the panel. */
  guardRef: Ref<LeaveGuard>;
}

/** Puts the public key that the panel was opened on into a host's authorized-keys file. */
export function KeyExportPanel(props: KeyExportPanelProps) {
  const key = useSelector((state: UiState) => currentEntityByPreviewSelector(state, "keychain"));
  // The screen closes the panel of a key that has been removed.
  return key && <KeyExportDetails {...props} keyToExport={key as ExportedKey} />;
}

function KeyExportDetails({
  keyToExport: key,
  onClose,
  guardRef,
}: KeyExportPanelProps & { keyToExport: ExportedKey }) {
  const { classes } = useStyles();
  const store = useStore<RootState>();
  const runner = useWorkflows();
  const prepared = useExportedKey(key);
  const [values, setValues] = useState(defaultValues);
  // Only the id is kept, so that host below follows each change to the record in the store, such
  // as a user name saved during login.
  const [hostId, setHostId] = useState<number | null>(null);
  const [route, setRoute] = useState<"hostSelection" | "exportConnection">();
  const [isAdvanced, setAdvanced] = useState(false);
  // Set once the export has succeeded or the user has agreed to cancel; from then on the guard
  // lets the panel go without a question.
  const [isSettled, setSettled] = useState(false);
  const host = useSelector((state: RootState) => hostByIdSelector(state, hostId));
  const teamName = useSelector(teamNameSelector);
  // A MultiKey stands for the keys of a team, not for one credential, so it has nothing to attach,
  // and the script field is not offered for it.
  const attachable = key.entityName === "multikey" ? undefined : key;
  // Stays falsy for a MultiKey and while no host is chosen. Otherwise it holds the reason, if
  // there is one, why this key may not be attached to this host, which turns the button from
  // "Export and Attach" to "Export" and adds the hint icon.
  const vaultHint = useSelector(
    (state: RootState) => attachable && host && whyKeyCannotBeAttached(state, attachable, host),
  );
  // Without a host there is no hint yet, so a single key starts out with "Export and Attach",
  // though canExport keeps the button disabled.
  const isAttaching = attachable !== undefined && !vaultHint;
  // Blank text blocks the export, so a script of only spaces disables the button even while the
  // Advanced section is folded.
  const canExport =
    prepared.status === "ready" &&
    host !== undefined &&
    Object.values(values).every((text) => text.trim() !== "");

  // No dependency list is given, so the guard is replaced at each render and sees the current
  // host, values and status. It resolves to true when the panel may go and to false when it must
  // stay.
  useImperativeHandle(guardRef, () => async () => {
    // Values count as changed by content: a location edited to "keys" and back to ".ssh" is no
    // change, while a chosen host is one in itself.
    const hasChanges = hostId !== null || !deepEqual(values, defaultValues);
    if (!hasChanges || isSettled || prepared.status === "failed") return true;
    // Declining rejects the dialog's promise; attemptAsync turns that into a result that is not
    // ok, and the panel stays.
    if (!(await attemptAsync(() => requestConfirmDialog(cancelQuestion))).ok) return false;
    store.dispatch(analytics("exportKeyStopped"));
    // The panel is still there while it slides out, and must not ask again.
    setSettled(true);
    return true;
  });
  const selectHost = () => {
    store.dispatch(analytics("selectEntityScreenOpened", { entity: "Host" }));
    setRoute("hostSelection");
  };
  const start = () => {
    store.dispatch(analytics("exportKeyButtonPressed", { exportButtonLocation: "Export Details" }));
    // The connection view exists only while this route is set, so going back unmounts it, and the
    // next press starts a fresh one with the script built from the values of that time.
    setRoute("exportConnection");
  };
  const attach = () => {
    // Comes before the early return, since the export has succeeded even when nothing is to be
    // attached, and closing must not ask in that case either.
    setSettled(true);
    // The login may just have saved a user name or a password to the host.
    const current = hostByIdSelector(store.getState(), hostId);
    if (!isAttaching || !current) return;
    // Not awaited: the key is already on the host, so a failure here becomes a notice and does not
    // undo or hold up the success.
    attachKey(runner, attachable, current).catch(() =>
      store.dispatch(
        failureNotice("The key was exported, but not attached", "Choose it in the host's credentials."),
      ),
    );
  };
  const complete = () => {
    const keychainItemLocation = attachable ? "Local" : "MultiKey";
    store.dispatch(analytics("keyExportSucceeded", { keychainItemLocation, keychainItem: "SSH Key" }));
    onClose();
  };
  const field = (name: keyof typeof values) => ({
    required: true,
    value: values[name],
    error: values[name].trim() === "",
    // The place is trimmed as it is typed, so " .ssh " is kept as ".ssh"; the script keeps its
    // outer blanks and line breaks, because it is handed to buildScript as typed.
    onChange: ({ target: { value } }: { target: { value: string } }) =>
      setValues({ ...values, [name]: name === "script" ? value : value.trim() }),
  });

  const hintIcon = vaultHint && (
    <Tooltip title={vaultHint}>
      <span className={classes.hint}>
        <InfoIcon aria-label="Vault hint" />
      </span>
    </Tooltip>
  );
  const exportButton = (
    <Button color="accent" disabled={!canExport} rightIcon={hintIcon} onClick={start}>
      {isAttaching ? "Export and Attach" : "Export"}
    </Button>
  );
  return (
    // The sliders are beside the form, which would keep Enter from the connection flow.
    <FormStage>
      <FormPanel
        title="Key Export"
        subtitle={<VaultByConfigPresenter input={key} variant="small" />}
        footer={prepared.status !== "failed" && exportButton}
        onClose={onClose}
      >
        {prepared.status === "failed" && <FailureHint message={prepared.errorMessage} />}
        <FormCard className={classes.keyCard}>
          {key.entityName === "multikey" ? (
            <EntityRow entity={key} presenter={MultiKeyPresenter(teamName)} />
          ) : (
            <EntityRow entity={key} presenter={keyPresenter} />
          )}
        </FormCard>
        {prepared.status !== "failed" && (
          <>
            <FieldsCard>
              <FormInputField
                label="Export to"
                required
                className={classes.hostField}
                value={host?.displayLabel ?? ""}
                slotProps={{ inputLabel: { shrink: true }, htmlInput: { readOnly: true, tabIndex: -1 } }}
                InputProps={{ endAdornment: <Button size="small">Select Host</Button> }}
                onClick={selectHost}
              />
              <FormInputField {...field("location")} label="Location – $1" />
              <FormInputField {...field("filename")} label="Filename – $2" />
              <FormTooltip>
                Key export currently supports only <b>UNIX</b> systems.
                {attachable && (
                  <>
                    {" "}
                    Use <b>Advanced</b> section to customize the export script.
                  </>
                )}
              </FormTooltip>
            </FieldsCard>
            {attachable && (
              <FormCard>
                <button
                  type="button"
                  className={classes.advanced}
                  aria-expanded={isAdvanced}
                  onClick={() => setAdvanced(!isAdvanced)}
                >
                  <Typography bold>Advanced</Typography>
                  <DownArrowIcon />
                </button>
                {isAdvanced && (
                  <div className={classes.script}>
                    <KeyTextField {...field("script")} label="Script" minRows={6} />
                  </div>
                )}
              </FormCard>
            )}
          </>
        )}
      </FormPanel>
      <FormSlider open={route === "hostSelection"} onClose={() => setRoute(undefined)}>
        <SelectHostForm
          allVaults
          onClick={({ local_id }) => {
            setHostId(local_id);
            setRoute(undefined);
          }}
          onClose={() => setRoute(undefined)}
        />
      </FormSlider>
      <FormSlider open={route === "exportConnection"} onClose={() => setRoute(undefined)}>
        {route === "exportConnection" && host && prepared.status === "ready" && (
          <KeyExportConnectionView
            host={host}
            script={prepared.buildScript(values.script, values)}
            onExported={attach}
            onCompleted={complete}
            onCancel={() => setRoute(undefined)}
          />
        )}
      </FormSlider>
    </FormStage>
  );
}
