/*
 * Creates the actor behind a popup and supplies the actions and the command generator that the
 * machine leaves empty. Choices, dismissals and set-up steps come out of the machine and go to the
 * store as analytics or settings. A generation request goes the other way: it passes the account
 * gate, reaches the cloud service, and its result or error returns to the machine as `onDone` or
 * `onError`.
 */
import { useActorRef } from "@xstate/react";
import { useEffect } from "react";
import { useStore } from "react-redux";
import { fromPromise } from "xstate";
import { analytics } from "#shared/actions/analytics.ts";
import { generateScript, setCommandExecuted } from "#shared/actions/entities.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import { getWorkspaceAnalyticsPropertiesFromConnection } from "#shared/analytics/connection-properties.ts";
import type { CommandRequest } from "#shared/cloud/shell-assist.ts";
import { getEnvironment } from "#shared/environment/environment.ts";
import { getDefaultProtocol } from "#shared/records/default-protocol.ts";
import { allSnippetsSelector } from "#shared/state/entity-selectors.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { addShellIntegrationActivatedConnection } from "#shared/state/terminal-connection.ts";
import {
  AUTOCOMPLETE_ACTIVATION_STATE,
  setAutocompleteDisabledUntilTimestamp,
} from "#shared/state/terminal-settings.ts";
import { getShellIntegrationActivatedConnectionsSelector } from "#shared/state/terminals-selectors.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { snippetExecuted } from "../../sessions/snippet-analytics.ts";
import type { TerminalMediator } from "../../sessions/terminal-mediator.ts";
import { useWindowSingletons } from "../../sessions/window-singletons.ts";
import { openTerminalNewIdentityForm } from "../../side-panel/side-panel-actions.ts";
import { useFreeFeatureGate } from "../../sign-in/create-account/use-free-feature-gate.ts";
import type { AutocompleteSuggestion } from "../suggestions/suggestion.ts";
import type { DismissReason, Selection } from "./autocomplete-context.ts";
import { autocompleteMachine } from "./autocomplete-machine.ts";

/**
 * `Record` over the union makes a new `DismissReason` a type error until it has a label here.
 */
const closeReasons: Record<DismissReason, string> = {
  userEscaped: "Escape",
  userScrolled: "Scroll",
  userClickedOutside: "Click outside",
};

/**
 * "prompt" is left out because `reportSelection` reports it without a source. The three path kinds
 * share one label.
 */
const sources: Record<Exclude<AutocompleteSuggestion["type"], "prompt">, string> = {
  password: "Password",
  subcommand: "Subcommand",
  argument: "Argument",
  folder: "Path",
  filepath: "Path",
  symlink: "Path",
  option: "Option",
  snippet: "Snippet",
  history: "History",
  aicommand: "AI",
  action: "Action",
};

/** Runs the machine of a terminal's popup, and joins it to the window's state and the cloud service. */
export function useAutocompleteMachine(
  mediator: TerminalMediator,
  { isInSplitView }: { isInSplitView: boolean },
) {
  // Reads the store without subscribing, so state changes do not render the popup again, and
  // `getState` gives the state at the time of the call.
  const { dispatch, getState } = useStore<RootState>();
  const runner = useWorkflows();
  const { serviceProviders } = useWindowSingletons();
  const requireAccount = useFreeFeatureGate("aiForAutocomplete");

  // Does nothing without a connection. The connection's own properties are spread last and win
  // over equal names in `properties`.
  function report(name: string, properties: object): void {
    const connection = mediator.currentConnection;
    if (!connection) return;
    const workspace = getWorkspaceAnalyticsPropertiesFromConnection(connection);
    dispatch(analytics(name, { ...properties, connectionID: connection.id, ...workspace }));
  }

  function reportSelection({ suggestion: { type, meta }, index, currentInput }: Selection): void {
    const connection = mediator.currentConnection;
    if (!connection) return;
    if (type === "aicommand") dispatch(setCommandExecuted.request({ id: meta!.id! }));
    if (type === "snippet") {
      // The snippet may no longer be in the store; then its own event is left out, but the general
      // report below is still made.
      const snippet = allSnippetsSelector(getState()).find(({ local_id }) => local_id === meta?.refLocalId);
      if (snippet) dispatch(snippetExecuted(snippet, { source: "Autocomplete", connection, isInSplitView }));
    }
    // Retry is told by its name, before the type is looked at, so it gets its own event. A prompt
    // row counts as "no" because choosing it only asks for a command; this branch also narrows
    // `type` to the keys of `sources`.
    if (meta?.name === "retry") report("rewriteAIRequestPressed", {});
    else if (type === "prompt") report("autocomplete", { success: "no", position: 0 });
    else
      report("autocomplete", {
        success: "yes",
        source: sources[type],
        position: index,
        length: currentInput.length,
      });
  }

  function onShellIntegrationActivated(): void {
    const id = mediator.currentConnection?.id;
    // Both the effect below and the machine call this, so the check keeps an id from being added
    // twice.
    if (id && !getShellIntegrationActivatedConnectionsSelector(getState()).includes(id))
      dispatch(addShellIntegrationActivatedConnection(id));
  }

  // Shared by a refused offer and a failed set-up. `void` drops the result of the dispatch.
  const turnOff = () =>
    void dispatch(setAutocompleteDisabledUntilTimestamp(AUTOCOMPLETE_ACTIVATION_STATE.DISABLED));

  async function generateCommand(prompt: string) {
    const isSignedIn = await requireAccount({ from: "AI Command Generator" });
    // Gives the focus back after the account gate, whether or not the user has signed in.
    mediator.terminalApi.focus();
    // Undefined is not an error: the machine answers it by going to `idle`, without failure rows.
    if (!isSignedIn) return undefined;
    try {
      // The `await` has to stay inside the `try`, or a rejected request would pass the `catch` by.
      // A failure while describing the system is caught here as well.
      return await dispatchRequest(runner, generateScript, { prompt, meta: await describeSystem(mediator) });
    } catch (error) {
      report("autocomplete", {
        success: "no",
        position: 0,
        source: sources.aicommand,
        closeReason: "Request failed",
      });
      // Thrown on after the report, since the machine needs the error for its `onError` rows.
      throw error;
    }
  }

  // A shell may have been set up before the popup's code was loaded.
  useEffect(() => {
    if (mediator.isShellIntegrationSucceeded()) onShellIntegrationActivated();
  }, [mediator]);

  // `provide` returns a machine with the same states and these implementations in place of the
  // empty ones.
  const machine = autocompleteMachine.provide({
    actors: { generateCommand: fromPromise(({ input }) => generateCommand(input.prompt)) },
    actions: {
      onDismiss: (_, { reason }) =>
        report("autocomplete", { success: "no", closeReason: closeReasons[reason] }),
      onSelectSuggestion: (_, selection) => reportSelection(selection),
      onAddNewPassword() {
        const origin = "Autocomplete for sudo";
        dispatch(openTerminalNewIdentityForm({ terminalId: mediator.id }));
        report("newIdentityButtonPressed", { newIdentityOrigin: origin });
        report("identitySettingsScreenOpened", { origin });
      },
      onConvertTextToCommand: () => report("magicButtonPressed", { origin: "Autocomplete" }),
      // Reached only when a set-up started from the popup fails; a failure in any other state is
      // reported as a step and leaves the setting alone.
      onFailedToActivate() {
        turnOff();
        report("autocompleteSettingChanged", { autocompleteState: "disabled" });
      },
      onDismissActivation: turnOff,
      onShellIntegrationActivated,
      onShellIntegrationStep(_, { step, withUi, reason }) {
        // Set-up steps of local shells are not reported.
        if (mediator.currentConnection?.protocol === "local") return;
        // A failure after the user took the offer gives "boostShellPerformanceFailed" with the
        // screen "Terminal".
        report(`boostShellPerformance${step}`, {
          screen: withUi ? "Terminal" : "Connection Flow",
          failureReason: reason,
        });
      },
    },
  });
  // The input is read when the actor is created. Passing `getState` instead of a state lets each
  // new list see current snippets and history.
  return useActorRef(machine, {
    id: `terminal-assistant-${mediator.id}`,
    input: { mediator, getState, listLocalFolder: serviceProviders.listLocalFolder },
  });
}

async function describeSystem(mediator: TerminalMediator): Promise<CommandRequest["meta"]> {
  const host = mediator.currentConnection?.host;
  const protocol = (host && getDefaultProtocol(host)) ?? undefined;
  // Without a protocol from a host, the system described is the one the app runs on. Empty tags
  // are sent as undefined.
  return {
    connection_type: protocol,
    os_name: protocol ? host?.os_name : getEnvironment().osDisplayName,
    tags: host?.tags.length ? host.tags : undefined,
    shell_type: await mediator.getShell(),
  };
}
