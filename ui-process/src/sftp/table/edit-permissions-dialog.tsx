import { useState } from "react";
import type { FileEntry } from "#shared/files/file-entry.ts";
import { dialogPromisify } from "../../base/dialogs/dialog-promisify.tsx";
import { ConfirmDialog, defineStyles, Switch, withStyleWrapper } from "../../kit/index.ts";
import { ellipsis } from "../../kit/shared-rules.ts";
import { FileIcon } from "../file-icon.tsx";

interface EditPermissionsDialogProps {
  entry: FileEntry;
  path: string;
  onOk: (mode: number) => void;
  onClose: () => void;
}

const rights = { Read: 0o4, Write: 0o2, Execute: 0o1 };
const shiftOfClass = { Owner: 6, Groups: 3, Others: 0 };

const useStyles = defineStyles()({
  file: { display: "flex", alignItems: "center", gap: 12 },
  names: { minWidth: 0, "& > *": ellipsis },
  path: { color: "var(--text-secondary)", fontSize: 12 },
  box: {
    marginTop: 15,
    padding: "8px 15px",
    borderRadius: "var(--corner-radius-medium)",
    background: "var(--card-c)",
  },
  table: {
    width: "100%",
    borderCollapse: "collapse",
    "& th, & td": { height: 34, padding: 0, fontWeight: "inherit", textAlign: "center" },
    "& th:first-of-type": { textAlign: "left" },
    "& thead th": { color: "var(--text-secondary)", fontSize: 12 },
    "& thead th:first-of-type": { color: "inherit", fontSize: 14, fontWeight: 700 },
  },
  right: { width: 72 },
  // The switch has room for a label at its start.
  switch: { display: "flex", justifyContent: "center", paddingRight: 12 },
  owner: { "&&": { color: "var(--text-secondary)", textAlign: "right" } },
});

/** Only the nine permission bits can be changed; the rest of the mode is handed back as it was. */
function EditPermissionsDialog({ entry, path, onOk, onClose }: EditPermissionsDialogProps) {
  const { classes } = useStyles();
  const [mode, setMode] = useState(entry.attrs.mode);
  return (
    <ConfirmDialog
      title="Edit permissions"
      confirmButtonTitle="Save"
      noAutoFocus
      onOk={() => onOk(mode)}
      onClose={onClose}
    >
      <div className={classes.file}>
        <FileIcon extension={entry.extension} />
        <div className={classes.names}>
          <div title={entry.filename}>{entry.filename}</div>
          <div title={path} className={classes.path}>
            {path}
          </div>
        </div>
      </div>
      <div className={classes.box}>
        <table className={classes.table}>
          <thead>
            <tr>
              <th>File Access</th>
              {Object.keys(rights).map((right) => (
                <th key={right} className={classes.right}>
                  {right}
                </th>
              ))}
            </tr>
          </thead>
          <tbody>
            {Object.entries(shiftOfClass).map(([userClass, shift]) => (
              <tr key={userClass}>
                <th scope="row">{userClass}</th>
                {Object.entries(rights).map(([right, bit]) => (
                  <td key={right}>
                    <Switch
                      className={classes.switch}
                      slotProps={{ input: { role: "switch", "aria-label": `${userClass} ${right}` } }}
                      checked={(mode & (bit << shift)) !== 0}
                      onChange={() => setMode(mode ^ (bit << shift))}
                    />
                  </td>
                ))}
              </tr>
            ))}
          </tbody>
        </table>
      </div>
      <div className={classes.box}>
        <table className={classes.table}>
          <thead>
            <tr>
              <th colSpan={2}>Ownership</th>
            </tr>
          </thead>
          <tbody>
            {Object.entries({ User: entry.ownership.user, Group: entry.ownership.group }).map(
              ([label, name]) => (
                <tr key={label}>
                  <th scope="row">{label}</th>
                  <td className={classes.owner}>{name}</td>
                </tr>
              ),
            )}
          </tbody>
        </table>
      </div>
    </ConfirmDialog>
  );
}

/** Resolves to the new mode; rejects with `UserCancelDialogueError` when the user closes it. */
export const requestPermissions = dialogPromisify.promisify(withStyleWrapper(EditPermissionsDialog));
