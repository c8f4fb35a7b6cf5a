/*
 * Shows the import wizard as a dialog box whose content follows the state of the import state
 * machine. A table pairs components with state names, and the faces answer the user by sending
 * events such as BACK or CONFIRM_SELECTION, which move the machine on. What the steps share, such
 * as the source, the passphrase, the selection and a save failure, lives in the wizard's context.
 * A successful import leaves through onOk, while giving up leaves through onClose.
 */
import { useEffect, useState } from "react";
import { ErrorEmblem, PasswordEmblem } from "../../kit/icons/emblems.tsx";
import { Button, DialogFooter, defineStyles, InputField, SearchIcon, Typography } from "../../kit/index.ts";
import { isAnythingSelected } from "../import-context.ts";
import { describeSaveFailure } from "../import-notice.ts";
import type { ImportSource } from "../import-sources.ts";
import { DropFile } from "../parts/drop-file.tsx";
import { type Face, ImportFaces } from "../parts/import-faces.tsx";
import { ImportItems } from "../parts/import-items.tsx";
import { ImportProgress } from "../parts/import-progress.tsx";
import { PassphraseField } from "../parts/passphrase-field.tsx";
import { type FaceProps, type ImportWizard, useImportStateMachine } from "../use-import-state-machine.ts";
import { DialogFace, ImportButtons } from "./dialog-face.tsx";
import { DownloadCsv, StartImportScreen } from "./source-faces.tsx";

const useStyles = defineStyles()({
  box: {
    position: "relative",
    width: 720,
    maxWidth: "100%",
    height: 540,
    maxHeight: "100%",
    overflow: "hidden",
    borderRadius: "var(--corner-radius-large)",
    outline: "none",
    background: "var(--card-a)",
    color: "var(--text-primary)",
    "@media (max-height: 520px) and (max-width: 730px)": { width: "100%", borderRadius: 0 },
  },
  column: { width: 350, maxWidth: "100%" },
  lists: {
    display: "flex",
    flex: 1,
    flexDirection: "column",
    gap: 8,
    width: 480,
    maxWidth: "100%",
    minHeight: 0,
  },
});

/**
 * A component is followed by the states that show it, so "saving" and "done" share one progress
 * screen and nothing flickers between them. The table stands outside the dialog because its inline
 * arrows would otherwise be new component types on every render, which React would mount afresh.
 */
const faces: Face[] = [
  [StartImportScreen, "startScreen"],
  [DownloadCsv, "downloadCsvTemplate"],
  [DragAndDropUi, "dragAndDropScreen"],
  [(props) => <DragAndDropUi {...props} isError />, "invalidImportFile"],
  [() => <ImportProgress />, "parsing"],
  [PassphrasePromptUi, "passphrasePrompt"],
  [() => <ImportProgress title="Decrypting configuration file" />, "decrypting"],
  [SelectingImportEntities, "selectingEntities"],
  [() => <ImportProgress title="Saving entities" />, "saving", "done"],
  [SaveFailure, "saveFailed"],
];

interface ImportFlowDialogProps {
  /** Skips the choice of a source. */
  importSource?: ImportSource;
  onOk(result?: undefined): void;
  onClose(): void;
}

/** The import wizard of a window. */
export function ImportFlowDialog({ importSource, onOk, onClose }: ImportFlowDialogProps) {
  const { classes } = useStyles();
  const wizard = useImportStateMachine("Import Config Dialog", { onSuccessImport: () => onOk() });
  // The empty dependency list ties this to mounting: a source given by the opener is chosen then,
  // and a later change of importSource has no effect.
  useEffect(() => {
    if (importSource) wizard.chooseSource(importSource);
  }, []);
  // A tabIndex of -1 lets code focus the box without making it a stop for the Tab key.
  return (
    <div role="dialog" aria-label="Import" tabIndex={-1} className={classes.box}>
      <ImportFaces faces={faces} wizard={wizard} onClose={onClose} />
    </div>
  );
}

const titleOf = ({ context }: ImportWizard) =>
  `Import from ${context.importSource.displayName} to your vault`;

/**
 * Serves both the first attempt and the retry after an unusable file. Continue is disabled
 * throughout, since the way forward is a file given to DropFile and not a button.
 */
function DragAndDropUi({ wizard, onClose, isError = false }: FaceProps & { isError?: boolean }) {
  const { classes } = useStyles();
  const back = () => wizard.send({ type: "BACK" });
  return (
    <DialogFace
      name={isError ? "Unusable import file" : "Import file"}
      title={titleOf(wizard)}
      buttons={<ImportButtons isDisabledContinueButton onCancel={onClose} onBack={back} />}
    >
      <div className={classes.column}>
        <DropFile wizard={wizard} isError={isError} />
      </div>
    </DialogFace>
  );
}

/**
 * No onContinue is passed, so Decrypt submits the form, as Enter in the field does. The event
 * carries no passphrase, because it is already in the wizard's context; while that is an empty
 * string, Decrypt is disabled.
 */
function PassphrasePromptUi({ wizard }: FaceProps) {
  const { classes } = useStyles();
  const { context, send } = wizard;
  const skip = () => send({ type: "SKIP" });
  return (
    <DialogFace
      name="Encrypted import"
      picture={PasswordEmblem}
      title={titleOf(wizard)}
      text={
        <>
          Some information in the file is encrypted.
          <br />
          Enter the <b>{context.importSource.displayName} passphrase</b> to decrypt it.
        </>
      }
      onSubmit={() => send({ type: "CONFIRM_PASSPHRASE" })}
      buttons={
        <ImportButtons
          cancelButtonText="Back"
          backButtonText="Skip"
          continueButtonText="Decrypt"
          isDisabledContinueButton={context.passphrase === ""}
          onCancel={skip}
          onBack={skip}
        />
      }
    >
      <div className={classes.column}>
        <PassphraseField wizard={wizard} />
      </div>
    </DialogFace>
  );
}

/**
 * The filter narrows what ImportItems shows, not what is imported: the button and the import go by
 * the selection in the context. A group ticked under the filter "OUT" is still imported after the
 * filter becomes "a.exam". The face has no onSubmit, so Enter in the filter does not start the
 * import.
 */
function SelectingImportEntities({ wizard, onClose }: FaceProps) {
  const { classes } = useStyles();
  const [filterWord, setFilterWord] = useState("");
  return (
    <DialogFace
      name="Import selection"
      title={titleOf(wizard)}
      buttons={
        <ImportButtons
          continueButtonText="Import"
          isDisabledContinueButton={!isAnythingSelected(wizard.context)}
          onCancel={onClose}
          onBack={() => wizard.send({ type: "RESET" })}
          onContinue={() => wizard.send({ type: "CONFIRM_SELECTION" })}
        />
      }
    >
      <div className={classes.lists}>
        <InputField
          fullWidth
          autoFocus
          placeholder="Filter"
          value={filterWord}
          InputProps={{ startAdornment: <SearchIcon /> }}
          onChange={({ target }) => setFilterWord(target.value)}
        />
        <ImportItems wizard={wizard} filterWord={filterWord} />
      </div>
    </DialogFace>
  );
}

/**
 * Close is the sole way out, so a save that may have stored part of the data cannot be repeated
 * from here. The failure is optional in the context, so describeSaveFailure must also accept
 * undefined.
 */
function SaveFailure({ wizard, onClose }: FaceProps) {
  const { reason, outcome } = describeSaveFailure(wizard.context.saveFailure);
  const close = (
    <Button color="accent" autoFocus onClick={() => onClose()}>
      Close
    </Button>
  );
  return (
    <DialogFace
      name="Import failure"
      picture={ErrorEmblem}
      title="Import failed"
      text={reason}
      buttons={<DialogFooter right={close} />}
    >
      <Typography color="primary">{outcome}</Typography>
    </DialogFace>
  );
}
