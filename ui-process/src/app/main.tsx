import type { Workflow } from "#shared/actions/requests.ts";
import { keyloomSiteSelector } from "#shared/state/vault-keyloom-profiles.ts";
import { loadOnFirstUse } from "../base/window/load-on-first-use.tsx";
import { followCommandHistory } from "../command-history/follow-command-history.ts";
import { watchCommandPalette } from "../command-palette/watch-command-palette.ts";
import { flowForms } from "../connection-flow/flow-forms.ts";
import { openKeyloomProfile } from "../keyloom/keyloom-links.ts";
import { watchForwardings } from "../port-forwarding/running/watch-forwardings.ts";
import { ServiceProvidersContext } from "../services/service-providers-context.ts";
import { followColorScheme } from "../sessions/follow-color-scheme.ts";
import { watchReconnectQueue } from "../sessions/reconnect/reconnect-queue.ts";
import { restoreTerminals } from "../sessions/restore-terminals.ts";
import { watchSessions } from "../sessions/session-workflows.ts";
import { startServiceHost } from "../sessions/start-service-host.ts";
import { watchHistories } from "../sessions/watch-histories.ts";
import { watchTerminals } from "../sessions/watch-terminals.ts";
import {
  createWindowSingletons,
  type WindowSingletons,
  WindowSingletonsProvider,
} from "../sessions/window-singletons.ts";
import { MultiplayerApiRegistry } from "../sharing/multiplayer-api-registry.ts";
import { watchSharing } from "../sharing/watch-sharing.ts";
import { watchEnterHosts } from "../tabs/enter-hosts.ts";
import { watchOpening } from "../tabs/open-connections.ts";
import { watchTabs } from "../tabs/watch-tabs.ts";
import { offerGrantAccess } from "../team/grant-access/offer-grant-access.ts";
import { holdEarlyTyping } from "../terminal/early-typing.ts";
import { dropInterruptedKeys } from "../terminal/interrupted-typing.ts";
import { watchWorkspaceTemplateChanges } from "../workspaces/watch-workspace-template-changes.ts";
import { watchWorkspaces } from "../workspaces/watch-workspaces.ts";
import { offerKeychainForms } from "./keychain-forms.ts";
import { watchAppNavigation } from "./navigation/watch-app-navigation.ts";
import { openWindow } from "./window/open-window.tsx";
import { PrimaryWindow } from "./window/primary-window.tsx";

flowForms.editHost = loadOnFirstUse(
  async () => (await import("../hosts/forms/edit-host-slider.tsx")).EditHostSlider,
);

/** The last workflow dispatches actions that the others must already be listening for. */
const connectionWorkflows = {
  startServiceHost,
  watchTerminals,
  watchSessions,
  watchHistories,
  followColorScheme,
  watchReconnectQueue,
  watchOpening,
  watchEnterHosts,
  watchTabs,
  watchWorkspaces,
  watchWorkspaceTemplateChanges,
  restoreTerminals,
};

const withSingletons = (singletons: WindowSingletons): Record<string, () => Workflow> =>
  Object.fromEntries(
    Object.entries(connectionWorkflows).map(([name, workflow]) => [name, () => workflow(singletons)]),
  );

holdEarlyTyping();
dropInterruptedKeys();
offerKeychainForms();
openWindow((replica) => {
  const { store } = replica;
  const sharing = new MultiplayerApiRegistry(replica);
  const singletons = createWindowSingletons(replica, sharing, (mediator) =>
    followCommandHistory(mediator, store),
  );
  flowForms.openKeyloomProfile = (name) => openKeyloomProfile(keyloomSiteSelector(store.getState()), name);
  return {
    view: (
      <WindowSingletonsProvider value={singletons}>
        <ServiceProvidersContext value={singletons.serviceProviders}>
          <PrimaryWindow />
        </ServiceProvidersContext>
      </WindowSingletonsProvider>
    ),
    workflows: {
      watchAppNavigation,
      watchCommandPalette,
      watchForwardings,
      offerGrantAccess,
      watchSharing: () => watchSharing(sharing),
      ...withSingletons(singletons),
    },
  };
});
