/*
 * Shows one key in the side panel, with its menu, its fields and, once it is stored, the export
 * section. `useCommonForm` supplies the key and its saving, and `useKeyFormRules` decides what is
 * valid and what gets reported. A report is sent from two places: after a save handled by the
 * form, and when a stored key gains its first certificate.
 */
import { useEffect, useRef } from "react";
import { useDispatch } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { SshKey } from "#shared/records/ssh-key.ts";
import { redirectToKeyExportDoc } from "../../base/desktop/external-links.ts";
import { EntityFormPanel, useChangeFormVault, useCommonForm } from "../../forms/index.ts";
import {
  Button,
  defineStyles,
  FormCard,
  InfoIcon,
  InlineButton,
  type MenuItemRecord,
  Tooltip,
  Typography,
} from "../../kit/index.ts";
import { KeyFormContent } from "./key-form-content.tsx";
import { useKeyFormRules } from "./key-form-rules.ts";

interface KeyPanelProps {
  onClose: () => unknown;
  onKeyExport: (key: SshKey) => void;
  menuItems: (key: SshKey, isUnsaved: boolean) => MenuItemRecord[];
}

const useStyles = defineStyles()({
  title: { display: "flex", alignItems: "center", gap: 6 },
  hint: { display: "flex", color: "var(--text-secondary)" },
});

/** Edits the key that the screen's panel was opened on, and saves it by itself. */
export function KeyPanel({ onClose, onKeyExport, menuItems }: KeyPanelProps) {
  const { prefill, isValidForSaving, reportCreated, onImported } = useKeyFormRules();
  const form = useCommonForm<SshKey>({
    formType: "key",
    entityClass: SshKey,
    isValidForSaving,
    prefill,
    handleEntitySaved: ({ savedEntity }) => reportCreated(savedEntity),
  });
  const key = form.editableEntity;
  const isNew = key.local_id === null;
  // Watches the form's base entity rather than the one being edited, so that typing into the
  // certificate field does not count by itself.
  useCertificateAdded(form.baseEntity, reportCreated);
  // The source has to be set before the submit, or the report could still say "Pasted". The submit
  // bypasses autosave, so an imported key is not held back until the timer runs.
  const saveImported = () => {
    onImported();
    void form.handleSubmit({ useAutosave: false });
  };
  return (
    <EntityFormPanel
      form={form}
      title={isNew ? "New Key" : "Edit Key"}
      menuLabel="Context menu"
      menuItems={menuItems(key, !form.isSaved)}
      onChangeVault={useChangeFormVault().onChangeVault}
      onClose={onClose}
    >
      <KeyFormContent form={form} showKeyIcon onImported={saveImported} />
      {!isNew && <KeyExport onKeyExport={() => onKeyExport(key)} />}
    </EntityFormPanel>
  );
}

/** Calls back when a key that was stored without a certificate has got one. */
function useCertificateAdded(stored: SshKey, onAdded: (key: SshKey) => void): void {
  // True while the last seen version was stored and had no certificate. A new key has no
  // `local_id` and leaves it false, so one that is stored together with a certificate is not
  // reported here. A stored key going from no certificate to one calls back once, and later edits
  // of that certificate do not.
  const lackedOne = useRef(false);
  useEffect(() => {
    const hasOne = stored.certificates.length > 0;
    // Must read the ref before the next line overwrites it with the state of the present version.
    if (hasOne && lackedOne.current) onAdded(stored);
    lackedOne.current = stored.local_id !== null && !hasOne;
  }, [stored]);
}

function KeyExport({ onKeyExport }: { onKeyExport: () => void }) {
  const { classes } = useStyles();
  const dispatch = useDispatch();
  // Contains a link, so the tooltip below is made interactive; otherwise it would close before the
  // pointer could reach the link.
  const explanation = (
    <>
      Export key to the <i>authorized_keys</i> file of the host.{" "}
      <InlineButton color="accent" underline onClick={redirectToKeyExportDoc}>
        Documentation
      </InlineButton>
      .
    </>
  );
  const onClick = () => {
    dispatch(analytics("exportKeyButtonPressed", { exportButtonLocation: "Key Details" }));
    onKeyExport();
  };
  return (
    <FormCard>
      <div className={classes.title}>
        <Typography component="h3" bold color="primary">
          Key export
        </Typography>
        <Tooltip title={explanation} disableInteractive={false}>
          <span className={classes.hint}>
            <InfoIcon aria-label="About key export" />
          </span>
        </Tooltip>
      </div>
      <Button color="accent" fullWidth onClick={onClick}>
        Export to host
      </Button>
    </FormCard>
  );
}
