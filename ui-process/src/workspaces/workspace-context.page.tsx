/*
 * Renders the workspace hooks outside and inside a provider, one list item per case, so that a
 * test can read the results as text.
 */
import { Component, type ReactNode } from "react";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import {
  useWorkspaceAnalyticsProperties,
  useWorkspaceFromContextIfExists,
  WorkspaceProvider,
} from "./workspace-context.tsx";

/**
 * Shows the message of an error thrown by its children in their place, so that the failing case
 * becomes readable text too.
 */
class ShowError extends Component<{ children: ReactNode }, { error?: Error }> {
  override state: { error?: Error } = {};

  static getDerivedStateFromError(error: Error) {
    return { error };
  }

  override render() {
    return this.state.error?.message ?? this.props.children;
  }
}

function AnalyticsProperties() {
  return JSON.stringify(useWorkspaceAnalyticsProperties());
}

function OnlyInWorkspace() {
  return useWorkspaceFromContextIfExists(true).templateId;
}

const list = document.body.appendChild(document.createElement("ul"));
// `flushSync` puts the items into the document before the script ends. The empty `onCaughtError`
// replaces React's default reporting of the expected error.
flushSync(() =>
  createRoot(list, { onCaughtError: () => {} }).render(
    <>
      <li>
        <AnalyticsProperties />
      </li>
      <WorkspaceProvider workspace={{ templateId: 7 }}>
        <li>
          <AnalyticsProperties />
        </li>
        <li>
          <OnlyInWorkspace />
        </li>
      </WorkspaceProvider>
      <li>
        <ShowError>
          <OnlyInWorkspace />
        </ShowError>
      </li>
    </>,
  ),
);
