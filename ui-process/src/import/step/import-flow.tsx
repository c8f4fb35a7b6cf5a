import { useEffect } from "react";
import { ErrorEmblem } from "../../kit/icons/emblems.tsx";
import { Button, type ButtonProps, CircularProgress, DownArrowIcon, defineStyles } from "../../kit/index.ts";
import { Link, Note, SecondButton, Step } from "../../sign-in/parts/step.tsx";
import { PersonalVaultIcon } from "../../vaults/vault-icons.tsx";
import type { ImportOwner } from "../import-machine.ts";
import { describeSaveFailure } from "../import-notice.ts";
import { welcomeSources } from "../import-sources.ts";
import { DropFile } from "../parts/drop-file.tsx";
import { type Face, ImportFaces } from "../parts/import-faces.tsx";
import { ImportItems } from "../parts/import-items.tsx";
import { ImportProgress } from "../parts/import-progress.tsx";
import { PassphraseField } from "../parts/passphrase-field.tsx";
import { type FaceProps, type ImportWizard, useImportStateMachine } from "../use-import-state-machine.ts";

const useStyles = defineStyles()({
  step: { position: "relative", flex: 1, width: "100%" },
  source: {
    height: 48,
    "& > span": { flex: 1, textAlign: "left" },
  },
  row: { display: "flex", alignItems: "center", gap: 12 },
  chevron: { width: 10, height: 10, marginLeft: "auto", transform: "rotate(-90deg)" },
  target: { display: "flex", alignItems: "center", gap: 6 },
  lists: { display: "flex", flexDirection: "column", height: "min(300px, 50vh)" },
});

const faces: Face[] = [
  [StartImportScreen, "startScreen"],
  [ImportDragAndDrop, "dragAndDropScreen"],
  [(props) => <ImportDragAndDrop {...props} isError />, "invalidImportFile"],
  [() => <ImportProgress />, "parsing"],
  [PassphrasePrompt, "passphrasePrompt"],
  [() => <ImportProgress title="Decrypting configuration file" />, "decrypting"],
  [SelectImportEntities, "selectingEntities", "saving", "done"],
  [SaveFailure, "saveFailed"],
];

interface ImportFlowProps extends Required<ImportOwner> {
  /** Holds while the surrounding flow stands at the beginning of this step. */
  needToResetImport: boolean;
  onGoToMainFlow(): void;
  onSkipImport(): void;
}

/** The import wizard as a step of a flow, whose frame brings the back button. */
export function ImportFlow({ needToResetImport, onGoToMainFlow, onSkipImport, ...owner }: ImportFlowProps) {
  const { classes } = useStyles();
  const wizard = useImportStateMachine("Import During Onboarding", owner);
  const { send } = wizard;
  useEffect(() => {
    if (needToResetImport) send({ type: "RESET" });
  }, [needToResetImport, send]);
  const chooseSource: ImportWizard["chooseSource"] = (source) => {
    onGoToMainFlow();
    wizard.chooseSource(source);
  };
  return (
    <div className={classes.step}>
      <ImportFaces faces={faces} wizard={{ ...wizard, chooseSource }} onClose={onSkipImport} />
    </div>
  );
}

const titleOf = ({ context }: ImportWizard) => `Import from ${context.importSource.displayName}`;

function StartImportScreen({ wizard, onClose }: FaceProps) {
  const { classes } = useStyles();
  return (
    <Step title="How will you import your data?">
      {welcomeSources.map((source, place) => (
        <Button
          key={source.importName}
          fullWidth
          autoFocus={place === 0}
          className={classes.source}
          onClick={() => wizard.chooseSource(source)}
        >
          <span className={classes.row}>
            <source.icon />
            {source.displayName}
            <DownArrowIcon className={classes.chevron} />
          </span>
        </Button>
      ))}
      <Note>
        <Link color="regular" onClick={() => onClose()}>
          Import later
        </Link>
      </Note>
    </Step>
  );
}

function ImportToButton({ isSaving = false, ...buttonProps }: ButtonProps & { isSaving?: boolean }) {
  const { classes } = useStyles();
  return (
    <Button color="accent" fullWidth disabled={isSaving} {...buttonProps}>
      {isSaving ? (
        <span className={classes.target}>
          <CircularProgress size={14} aria-hidden /> Saving your data
        </span>
      ) : (
        <span className={classes.target}>
          Import to <PersonalVaultIcon /> Personal
        </span>
      )}
    </Button>
  );
}

function ImportDragAndDrop({ wizard, isError = false }: FaceProps & { isError?: boolean }) {
  return (
    <Step title={`${titleOf(wizard)} to your vault`}>
      <DropFile wizard={wizard} isError={isError} />
      <ImportToButton disabled />
    </Step>
  );
}

function PassphrasePrompt({ wizard }: FaceProps) {
  const { context, send } = wizard;
  const { displayName } = context.importSource;
  return (
    <Step
      title={titleOf(wizard)}
      description={`Some information in the file is encrypted. Enter the ${displayName} passphrase to decrypt it.`}
    >
      <PassphraseField wizard={wizard} />
      <Button
        color="accent"
        fullWidth
        disabled={context.passphrase === ""}
        onClick={() => send({ type: "CONFIRM_PASSPHRASE" })}
      >
        Decrypt
      </Button>
      <SecondButton onClick={() => send({ type: "SKIP" })}>Skip</SecondButton>
    </Step>
  );
}

function SelectImportEntities({ wizard }: FaceProps) {
  const { classes } = useStyles();
  return (
    <Step title={titleOf(wizard)}>
      <div className={classes.lists}>
        <ImportItems wizard={wizard} />
      </div>
      <ImportToButton
        autoFocus
        isSaving={wizard.state === "saving" || wizard.state === "done"}
        onClick={() => wizard.send({ type: "CONFIRM_SELECTION" })}
      />
    </Step>
  );
}

function SaveFailure({ wizard, onClose }: FaceProps) {
  const { reason, outcome } = describeSaveFailure(wizard.context.saveFailure);
  return (
    <Step picture={ErrorEmblem} title="Import failed" description={`${reason}\n${outcome}`}>
      <Button color="accent" fullWidth autoFocus onClick={() => onClose()}>
        Continue
      </Button>
    </Step>
  );
}
