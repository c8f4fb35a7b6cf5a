import { useSelector } from "react-redux";
import type { RootState } from "#shared/state/root-reducer.ts";
import type { WorkspaceTab } from "#shared/state/tab-record.ts";
import { selectWorkspaceByTab } from "#shared/state/terminals-selectors.ts";
import { ShortcutTooltipTitle } from "../../base/shortcuts/key-caps.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import {
  useSaveWorkspaceChanges,
  useTabNotificationAnalytics,
} from "../../workspaces/use-save-workspace-changes.ts";
import { TabControl } from "../tab-control.tsx";
import { SaveIcon } from "../tab-icons.ts";

const useStyles = defineStyles()({
  dot: { flexShrink: 0, width: 6, height: 6, border: "1px solid currentcolor", borderRadius: "50%" },
});

/** Shows that a workspace has unsaved changes; on the selected tab it saves. */
export function WorkspaceTabNotice({ tab, isSelected }: { tab: WorkspaceTab; isSelected: boolean }) {
  const { classes } = useStyles();
  const workspace = useSelector((state: RootState) => selectWorkspaceByTab(state, tab));
  const { saveChanges } = useSaveWorkspaceChanges(workspace, tab.id);
  useTabNotificationAnalytics(workspace, isSelected);
  if (!workspace?.unsavedChanges) return null;
  if (!isSelected) return <span role="status" aria-label="Unsaved changes" className={classes.dot} />;
  const label = workspace.unsavedChanges.isNewWorkspace ? "Save workspace" : "Save changes";
  return (
    <TabControl
      label={label}
      tooltip={<ShortcutTooltipTitle title={label} actionName="saveWorkspaceTemplate" />}
      onClick={saveChanges}
    >
      <SaveIcon />
    </TabControl>
  );
}
