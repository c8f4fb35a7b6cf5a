import { createContext, type PropsWithChildren, useContext } from "react";
import { getWorkspaceAnalyticsProperties } from "#shared/analytics/connection-properties.ts";
import { invariant } from "#shared/invariant.ts";

/** What views inside a workspace's tab ask of it. */
interface WorkspaceInContext {
  /** The saved template that the workspace was opened from or saved as. */
  templateId?: number | null;
}

const WorkspaceContext = createContext<WorkspaceInContext | null>(null);

export function WorkspaceProvider<Workspace extends WorkspaceInContext>({
  workspace,
  children,
}: PropsWithChildren<{ workspace: Workspace }>) {
  return <WorkspaceContext value={workspace}>{children}</WorkspaceContext>;
}

/** The workspace whose tab contains the view. With `required`, the view only works inside one. */
export function useWorkspaceFromContextIfExists(required: true): WorkspaceInContext;
export function useWorkspaceFromContextIfExists(required?: boolean): WorkspaceInContext | null;
export function useWorkspaceFromContextIfExists(required = false): WorkspaceInContext | null {
  const workspace = useContext(WorkspaceContext);
  invariant(workspace || !required);
  return workspace;
}

export function useWorkspaceAnalyticsProperties() {
  return getWorkspaceAnalyticsProperties(useWorkspaceFromContextIfExists());
}
