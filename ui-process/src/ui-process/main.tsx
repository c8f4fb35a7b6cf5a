import type { Workflow } from "#shared/actions/requests.ts";
import { watchReconnectQueue } from "../connecting/reconnect-queue.ts";
import { restoreTerminals } from "../connecting/restore-terminals.ts";
import { watchSessions } from "../connecting/session-workflows.ts";
import { watchWorkspaceConnections } from "../connecting/watch-controller.ts";
import { watchTerminals } from "../connecting/watch-terminals.ts";
import {
  createWindowSingletons,
  type WindowSingletons,
  WindowSingletonsProvider,
} from "../connecting/window-singletons.ts";
import { watchHistories } from "../history/watch-histories.ts";
import { watchAppNavigation } from "../navigation/watch-app-navigation.ts";
import { watchOpening } from "../tabs/open-connections.ts";
import { openWindow } from "../window/open-window.tsx";
import { PrimaryWindow } from "../window/primary-window.tsx";
import { watchWorkspaceTemplateChanges } from "../workspaces/watch-workspace-template-changes.ts";
import { watchWorkspaces } from "../workspaces/watch-workspaces.ts";

/** The last one puts actions that the others must hear. */
const connectionWorkflows = {
  watchTerminals,
  watchWorkspaceConnections,
  watchSessions,
  watchHistories,
  watchReconnectQueue,
  watchOpening,
  watchWorkspaces,
  watchWorkspaceTemplateChanges,
  restoreTerminals,
};

const withSingletons = (singletons: WindowSingletons): Record<string, () => Workflow> =>
  Object.fromEntries(
    Object.entries(connectionWorkflows).map(([name, workflow]) => [name, () => workflow(singletons)]),
  );

openWindow(({ store }) => {
  const singletons = createWindowSingletons(store);
  return {
    view: (
      <WindowSingletonsProvider value={singletons}>
        <PrimaryWindow />
      </WindowSingletonsProvider>
    ),
    workflows: { watchAppNavigation, ...withSingletons(singletons) },
  };
});
