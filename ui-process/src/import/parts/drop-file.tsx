/*
 * Draws the area where the user drops or picks an import file, in a plain and in a failed look. A
 * file goes to the wizard's methods without waiting for them; what comes of it returns through the
 * wizard's context and the isError prop. Only the shaking is kept here.
 */
import { mdiFileAlertOutline, mdiFileUploadOutline } from "@mdi/js";
import { useState } from "react";
import { createPathIcon, DropArea, defineStyles, Typography } from "../../kit/index.ts";
import type { ImportWizard } from "../use-import-state-machine.ts";

const FileIcon = createPathIcon("FileIcon", mdiFileUploadOutline, 36);
const BadFileIcon = createPathIcon("BadFileIcon", mdiFileAlertOutline, 36);

const useStyles = defineStyles()({
  area: { minHeight: 170, lineHeight: 1.5 },
  error: { borderColor: "var(--universal-danger)", "& > svg": { color: "var(--universal-danger)" } },
  shaking: {
    animation: "import-shake 0.4s",
    "@keyframes import-shake": {
      "20%, 60%": { transform: "translateX(-6px)" },
      "40%, 80%": { transform: "translateX(6px)" },
    },
    "@media (prefers-reduced-motion: reduce)": { animation: "none" },
  },
  name: { maxWidth: "100%" },
  accent: { color: "var(--text-accent)" },
});

/** Takes the file of the chosen source, and tells if nothing could be imported from the last one. */
export function DropFile({ wizard, isError }: { wizard: ImportWizard; isError: boolean }) {
  const { classes, cx } = useStyles();
  // The prop counts only at mounting, so a component that appears with an error shakes, while a
  // later change of isError starts nothing. A press or a drag over the area ends the shaking.
  const [isShaking, setShaking] = useState(isError);
  const { file, importFileError, importSource } = wizard.context;
  // Used if the error has no message of its own. A source read directly has no file, so the text
  // names the source, as in "Nothing can be imported from ~/.ssh.", and offers to choose a file
  // instead.
  const source = file ? "the file" : importSource.displayName;
  return (
    <DropArea
      autoFocus
      className={cx(classes.area, isError && classes.error, isShaking && classes.shaking)}
      onClick={() => void wizard.chooseFile()}
      onDropFile={(dropped) => void wizard.dropFile(dropped)}
      onPointerDown={() => setShaking(false)}
      onDragEnterCapture={() => setShaking(false)}
    >
      {isError ? <BadFileIcon /> : <FileIcon />}
      {isError && file && (
        <Typography component="span" bold ellipsis color="primary" className={classes.name}>
          {file.name}
        </Typography>
      )}
      {isError ? (
        <span role="alert">
          {importFileError?.message || `Nothing can be imported from ${source}.`}
          <br />
          <span className={classes.accent}>{file ? "Try another one." : "Choose a file instead."}</span>
        </span>
      ) : (
        <span>
          Drag and drop your file here
          <br />
          or <span className={classes.accent}>choose file.</span>
        </span>
      )}
    </DropArea>
  );
}
