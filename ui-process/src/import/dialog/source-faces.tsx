/*
 * Provides the two faces that can come before the file is dropped: the choice of a source, and the
 * download of a CSV template. A tile hands its source to the wizard, which decides on the next
 * state. The template face leads to the drop screen whether the template was saved or skipped, and
 * stays open with a warning if saving failed.
 */
import { mdiFileDelimitedOutline } from "@mdi/js";
import { useState } from "react";
import { CSV_TEMPLATE, CSV_TEMPLATE_NAME } from "#shared/import/csv-template.ts";
import { redirectToImportIdeas } from "../../base/desktop/external-links.ts";
import { saveToFile } from "../../base/desktop/save-to-file.ts";
import {
  Button,
  createPathIcon,
  defineStyles,
  ErrorWarning,
  ImportIcon,
  InlineButton,
  ShapedIcon,
  Typography,
} from "../../kit/index.ts";
import { dialogSources } from "../import-sources.ts";
import type { FaceProps } from "../use-import-state-machine.ts";
import { DialogFace, ImportButtons } from "./dialog-face.tsx";

const TemplateIcon = createPathIcon("TemplateIcon", mdiFileDelimitedOutline, 20);

/**
 * In a face 720 pixels wide, the body's padding leaves 660 for the tiles. Five take 5 × 116 + 4 ×
 * 10 = 620 pixels, and a sixth would need 746, so it wraps to the next row.
 */
const useStyles = defineStyles()({
  tiles: { display: "flex", flexWrap: "wrap", justifyContent: "center", gap: 10, marginTop: 10 },
  tile: { width: 116, height: 108, padding: 0, borderRadius: "var(--corner-radius-large)" },
  tileContent: { display: "flex", flexDirection: "column", alignItems: "center", gap: 10 },
  card: {
    display: "flex",
    alignItems: "center",
    gap: 12,
    width: 350,
    maxWidth: "100%",
    padding: 12,
    border: "1px solid var(--border-light)",
    borderRadius: "var(--corner-radius-large)",
  },
  shape: { width: 40, height: 40, borderRadius: "var(--corner-radius-medium)" },
  file: { flex: 1, minWidth: 0 },
});

/**
 * The link for suggestions takes the place of Back and Continue, so a tile is the way forward. The
 * importName serves as the React key and has to be unique among the sources.
 */
export function StartImportScreen({ wizard, onClose }: FaceProps) {
  const { classes } = useStyles();
  const ideas = (
    <Typography color="secondary">
      Need to import something else?{" "}
      <InlineButton color="accent" onClick={redirectToImportIdeas}>
        Let us know
      </InlineButton>
    </Typography>
  );
  return (
    <DialogFace
      name="Import sources"
      title="Add data to your vault"
      text={
        <>
          Transfer your connections, SSH keys, known hosts, and port forwarding to Vellmar.
          <br />
          Select a file format to start the migration.
        </>
      }
      buttons={<ImportButtons onCancel={onClose} customRightSection={ideas} />}
    >
      <div className={classes.tiles}>
        {dialogSources.map((source) => (
          <Button
            key={source.importName}
            className={classes.tile}
            onClick={() => wizard.chooseSource(source)}
          >
            <span className={classes.tileContent}>
              <ShapedIcon className={classes.shape}>
                <source.icon />
              </ShapedIcon>
              {source.displayName}
            </span>
          </Button>
        ))}
      </div>
    </DialogFace>
  );
}

export function DownloadCsv({ wizard: { send }, onClose }: FaceProps) {
  const { classes } = useStyles();
  // Local to the face, so the warning is gone when the user leaves this step and returns.
  const [hasFailed, setFailed] = useState(false);
  const goOn = () => send({ type: "GO_TO_DND_SCREEN" });
  // The outcome arrives in a callback: an error keeps the user here, where another attempt or
  // "Skip download" remains possible, and success sends the same event as skipping does.
  const download = () =>
    saveToFile(CSV_TEMPLATE_NAME, CSV_TEMPLATE, (error) => (error ? setFailed(true) : goOn()));
  return (
    <DialogFace
      name="Import template"
      title="Download template"
      text="Download our template to make the import work correctly on your device."
      buttons={
        <ImportButtons
          continueButtonText="Skip download"
          onCancel={onClose}
          onBack={() => send({ type: "BACK" })}
          onContinue={goOn}
        />
      }
    >
      <div className={classes.card}>
        <ShapedIcon className={classes.shape}>
          <TemplateIcon />
        </ShapedIcon>
        <div className={classes.file}>
          <Typography ellipsis color="primary">
            {CSV_TEMPLATE_NAME}
          </Typography>
          <Typography variant="body2" color="secondary">
            124 kb
          </Typography>
        </div>
        <Button size="medium" leftIcon={<ImportIcon />} onClick={download}>
          Download
        </Button>
      </div>
      <ErrorWarning enter={hasFailed} errorMessage="The template could not be saved there." />
    </DialogFace>
  );
}
