/*
 * Offers the ways to create, update, rename and delete templates, each of which sends a request
 * action and in most cases a usage report. Creating, updating and renaming share one save step,
 * which also turns the saving of an empty template into a deletion. The result of a request is not
 * awaited here; it arrives as a later action. A tab's first save is marked in a shared collection
 * until then.
 */
import type { Dispatch } from "@reduxjs/toolkit";
import { useMemo } from "react";
import { useStore } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { deleteWorkspaceTemplate, saveWorkspaceTemplate } from "#shared/actions/entities.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import type { UnsavedChanges, WorkspaceChange } from "#shared/state/workspace-record.ts";
import type { WorkspaceTemplate } from "#shared/workspaces/workspace-template.ts";
import { tabsInFirstSave } from "./first-saves.ts";
import { keepUnknownContexts } from "./keep-unknown-contexts.ts";

/**
 * The names used in usage reports. The Record type demands an entry for each kind of change, so a
 * new kind without a name does not compile.
 */
const changeNames: Record<WorkspaceChange["type"], string> = {
  layout: "Layout",
  workspace_label: "Name",
  terminals: "Connections",
  order: "Ordering",
  terminal_directory: "Directories",
  terminal_label: "Titles",
  workspace_view: "ViewMode",
  terminal_command: "StartupCommands",
};

interface StoreOfTemplates {
  dispatch: Dispatch;
  getState(): RootState;
}

export const useWorkspaceTemplateActions = () => {
  const store = useStore<RootState>();
  // The same object is returned while the store stays the same, so it can serve as a dependency of
  // effects.
  return useMemo(() => createWorkspaceTemplateActions(store), [store]);
};

function createWorkspaceTemplateActions({ dispatch, getState }: StoreOfTemplates) {
  const save = (template: WorkspaceTemplate, tabId?: string) => {
    // A template without terminals is not stored. If it was stored before, it is deleted; with a
    // null id there is nothing to delete.
    if (template.workspaceTerminals.length === 0) {
      if (template.local_id !== null) dispatch(deleteWorkspaceTemplate.request(template.local_id));
      return;
    }
    const workspaceTemplate = keepUnknownContexts(template, getState());
    // Marked before the request goes out, so that another press already finds the tab here. The
    // workflow that handles the request removes the mark, whether saving succeeds or fails.
    if (tabId && template.local_id === null) tabsInFirstSave.add(tabId);
    dispatch(saveWorkspaceTemplate.request({ workspaceTemplate, tabId }));
  };
  const reportUpdate = (workspaceChanges: string[]) =>
    dispatch(analytics("workspaceTemplateUpdated", { workspaceChanges }));

  return {
    /** With a tab, the template is made from the workspace that the tab shows. */
    createNewWorkspaceTemplate(template: WorkspaceTemplate, tabId?: string) {
      save(template, tabId);
      dispatch(
        analytics("workspaceTemplateCreated", {
          workspaceCreatedFrom: tabId ? "Workspace Tab" : "New Tab Screen",
          connections: template.workspaceTerminals.length,
        }),
      );
    },
    saveWorkspaceTemplateChanges(template: WorkspaceTemplate, unsavedChanges: UnsavedChanges, tabId: string) {
      save(template, tabId);
      // Several terminals can have the same kind of change, so names are reported once: two
      // changed titles and a changed layout give Titles and Layout.
      reportUpdate([...new Set(unsavedChanges.changes.map(({ type }) => changeNames[type]))]);
    },
    renameWorkspaceTemplate(template: WorkspaceTemplate, label: string) {
      // An unchanged name causes neither a request nor a report.
      if (label === template.label) return;
      save(template.clone({ label }));
      // Naming a new template does not count as an update.
      if (template.label) reportUpdate(["Name"]);
    },
    deleteWorkspaceTemplate(localId: number) {
      dispatch(deleteWorkspaceTemplate.request(localId));
    },
  };
}
