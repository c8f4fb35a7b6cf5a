/*
 * Turns the stored template records into WorkspaceTemplate objects. The memoised list is rebuilt
 * only when the stored collection changes, so lookups by id return the same instances until then.
 */
import { createSelector } from "@reduxjs/toolkit";
import type { RootState } from "#shared/state/root-reducer.ts";
import { WorkspaceTemplate, type WorkspaceTemplateInit } from "#shared/workspaces/workspace-template.ts";

/** The user's saved workspaces. */
export const workspaceTemplatesSelector = createSelector(
  [(state: RootState) => state.entities.workspaceTemplates],
  (templates) => templates.map((template) => new WorkspaceTemplate(template as WorkspaceTemplateInit)),
);

/**
 * An undefined id, or one that no template has, gives undefined.
 */
export const workspaceTemplateByIdSelector = (
  state: RootState,
  localId: number | undefined,
): WorkspaceTemplate | undefined =>
  localId === undefined
    ? undefined
    : workspaceTemplatesSelector(state).find(({ local_id }) => local_id === localId);
