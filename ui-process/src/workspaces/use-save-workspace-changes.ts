/*
 * Gives a tab's notice its save action and its usage reports. Saving builds a template from the
 * live workspace and hands it to the template actions, either as a new one or as an update,
 * depending on what was recorded as unsaved. The reports read that same record, so both stop when
 * there is nothing unsaved.
 */
import { useEffect, useRef } from "react";
import { useDispatch, useStore } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { getWorkspaceAnalyticsProperties } from "#shared/analytics/connection-properties.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import type { Workspace } from "#shared/state/workspace-record.ts";
import { WorkspaceTemplate } from "#shared/workspaces/workspace-template.ts";
import { tabsInFirstSave } from "./first-saves.ts";
import { saveFailureNotice } from "./save-failure-notice.ts";
import { useWorkspaceTemplateActions } from "./use-workspace-template-actions.ts";

const notificationProperties = (workspace: Workspace) => ({
  tabNotificationType: workspace.unsavedChanges?.isNewWorkspace ? "Save Workspace" : "Update Workspace",
  ...getWorkspaceAnalyticsProperties(workspace),
});

/** Saves the workspace of a tab as a new template, or into the one that it came from. */
export function useSaveWorkspaceChanges(workspace: Workspace | undefined, tabId: string) {
  // Read when the user saves, not while rendering, so the component does not render again for
  // every change to a terminal.
  const store = useStore<RootState>();
  const templates = useWorkspaceTemplateActions();
  const saveChanges = () => {
    // During a first save the workspace has no template to point to yet, so a second press would
    // create another one.
    if (!workspace?.unsavedChanges || tabsInFirstSave.has(tabId)) return;
    const { terminals, entities } = store.getState();
    const template = WorkspaceTemplate.createTemplateFromWorkspace({
      workspace,
      allTerminals: terminals.all,
      existingHosts: entities.hosts,
    });
    // No template could be made, so nothing is sent and the user is told why.
    if (!template) {
      store.dispatch(saveFailureNotice("Only saved hosts and local terminals can be saved in a workspace."));
      return;
    }
    if (workspace.unsavedChanges.isNewWorkspace) templates.createNewWorkspaceTemplate(template, tabId);
    else templates.saveWorkspaceTemplateChanges(template, workspace.unsavedChanges, tabId);
    store.dispatch(analytics("tabNotificationPressed", notificationProperties(workspace)));
  };
  return { saveChanges };
}

/** Reports the first time that the user sees a workspace's notice. */
export function useTabNotificationAnalytics(workspace: Workspace | undefined, isTabSelected: boolean): void {
  const dispatch = useDispatch();
  // A ref lasts as long as the component and does not cause a render. It counts per mounted
  // component, not per workspace.
  const isReported = useRef(false);
  useEffect(() => {
    // A notice in a tab that is not selected has not been seen; the effect runs again when the tab
    // is selected.
    if (isReported.current || !isTabSelected || !workspace?.unsavedChanges) return;
    isReported.current = true;
    dispatch(analytics("tabNotificationReceived", notificationProperties(workspace)));
  }, [workspace, isTabSelected, dispatch]);
}
