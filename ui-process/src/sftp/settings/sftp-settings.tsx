import { useDispatch, useSelector } from "react-redux";
import { loadFromBridge } from "#page-bridge/load-from-bridge.ts";
import { analytics } from "#shared/actions/analytics.ts";
import { APPLICATIONS_MODULE } from "#shared/channels.ts";
import {
  deleteFileTypeAppAssociation,
  type FileTypeAppAssociation,
  fileTypeAppAssociationsSelector,
  saveFileTypeAppAssociation,
} from "#shared/state/sftp.ts";
import { SettingsSection, SettingsTabContent, SettingsTitle } from "../../base/settings/settings-layout.tsx";
import { defineStyles, IconButton, InputField, PencilIcon, TrashIcon } from "../../kit/index.ts";
import { ellipsis } from "../../kit/shared-rules.ts";
import { EmptyListScreen } from "../../lists/empty-list-screen.tsx";
import { FileIcon, SftpIcon } from "../file-icon.tsx";

const useStyles = defineStyles()({
  table: {
    width: "100%",
    borderCollapse: "collapse",
    color: "var(--text-primary)",
    fontSize: 14,
    tableLayout: "fixed",
    "& th": { padding: 0, fontWeight: 500, textAlign: "left" },
    "& td": { padding: "5px 0" },
    "& thead th": { paddingBottom: 5, color: "var(--text-secondary)", fontSize: 12 },
  },
  typeColumn: { width: 130 },
  type: { display: "flex", alignItems: "center", gap: 10, "& span": ellipsis },
  application: { display: "flex", alignItems: "center", gap: 5 },
  field: { marginRight: 5 },
});

/** The settings page that lists which application opens which type of file. */
export function SftpSettings() {
  const { classes } = useStyles();
  const associations = useSelector(fileTypeAppAssociationsSelector);
  if (associations.length === 0) {
    return (
      <EmptyListScreen
        icon={SftpIcon}
        title="No file type associations yet"
        text="Apps you choose using the “Open with…” option to open files via SFTP will appear here."
      />
    );
  }
  return (
    <SettingsTabContent>
      <SettingsSection>
        <SettingsTitle>File type associations</SettingsTitle>
        <table className={classes.table}>
          <thead>
            <tr>
              <th className={classes.typeColumn}>File Type</th>
              <th>Open With</th>
            </tr>
          </thead>
          <tbody>
            {associations.map((association) => (
              <AssociationRow key={association.type} {...association} />
            ))}
          </tbody>
        </table>
      </SettingsSection>
    </SettingsTabContent>
  );
}

function AssociationRow({ type, appPath }: FileTypeAppAssociation) {
  const { classes } = useStyles();
  const dispatch = useDispatch();
  const changeApplication = (newPath: string | undefined) => {
    if (!newPath || newPath === appPath) return;
    dispatch(saveFileTypeAppAssociation({ type, appPath: newPath }));
    dispatch(analytics("fileTypeAssociated", { onScreen: "Settings" }));
  };
  return (
    <tr>
      <th scope="row">
        <div className={classes.type}>
          <FileIcon extension={type} />
          <span>.{type}</span>
        </div>
      </th>
      <td>
        <div className={classes.application}>
          {/* Only the field starts anew with a saved path: a click on a button beside it must not be lost. */}
          <InputField
            key={appPath}
            fullWidth
            defaultValue={appPath}
            className={classes.field}
            slotProps={{ htmlInput: { "aria-label": `Application for .${type}`, spellCheck: false } }}
            onBlur={({ target }) => {
              changeApplication(target.value);
              target.value ||= appPath;
            }}
          />
          <IconButton
            aria-label={`Choose the application for .${type}`}
            onClick={() => loadFromBridge(APPLICATIONS_MODULE).chooseApplication().then(changeApplication)}
          >
            <PencilIcon />
          </IconButton>
          <IconButton
            color="destructive"
            aria-label={`Forget the application for .${type}`}
            onClick={() => dispatch(deleteFileTypeAppAssociation({ type, appPath }))}
          >
            <TrashIcon />
          </IconButton>
        </div>
      </td>
    </tr>
  );
}
