/*
 * Gathers what the Snippets screen, its menus and its form panel can do with snippets and
 * packages, and returns it as one object. A run started from a card saves the open form, rereads
 * the record, and then either starts terminals on the saved targets or leads to the target picker.
 * Hosts picked there take the same path to the terminals. The origin and wizard id of a run sit in
 * a ref that its usage events read, so executeSnippetOnHosts has to come before the other steps of
 * a run.
 */
import { useRef } from "react";
import { analytics } from "#shared/actions/analytics.ts";
import { duplicateSnippets } from "#shared/actions/entities.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import { toYesOrNo } from "#shared/analytics/flags.ts";
import type { Host } from "#shared/records/host.ts";
import { Snippet } from "#shared/records/snippet.ts";
import { SnippetsPackage } from "#shared/records/snippets-package.ts";
import { applyVaultConfig } from "#shared/records/vault.ts";
import { hostsByHostReferencesSelector } from "#shared/state/entity-selectors.ts";
import { defaultVaultToSaveSelector, editableVaultsSelector } from "#shared/state/vaults.ts";
import { canDelete } from "#shared/vaults/permissions.ts";
import { WorkspaceTemplate } from "#shared/workspaces/workspace-template.ts";
import { WorkspaceTerminal } from "#shared/workspaces/workspace-terminal.ts";
import { noticingFailure } from "../../base/snacks/failure-notice.ts";
import { getStoredEntity, type PageSliderFormController, previewByPageSelectors } from "../../forms/index.ts";
import { useWindowStore } from "../../forms/saving/use-window-store.ts";
import { openWorkspaceTemplate } from "../../workspaces/workspace-actions.ts";
import { removeSnippets } from "../remove-snippets.ts";
import { openTargetsRoute } from "../targets/targets-routes.ts";

export type SnippetOrPackage = Snippet | SnippetsPackage;
/**
 * Derived from the hook, so a command added to the returned object is at once known to the menus
 * and the panel.
 */
export type SnippetCommands = ReturnType<typeof useSnippetCommands>;

/**
 * Goes by class, so a plain object with the same fields counts as neither a snippet nor a package.
 */
export const isSnippet = (entity: SnippetOrPackage): entity is Snippet => entity instanceof Snippet;
const isPackage = (entity: SnippetOrPackage): entity is SnippetsPackage => entity instanceof SnippetsPackage;

/** What the user can do on the Snippets screen. */
export function useSnippetCommands(slider: PageSliderFormController<SnippetOrPackage>) {
  const { store, runner } = useWindowStore();
  /** Ties together the usage events of the run in progress. */
  const run = useRef({ runSnippetOrigin: "", wizardID: "" });
  const open = (entity: SnippetOrPackage) => slider.onOpenSlider({ formType: entity.entityName, entity });
  // Reads the store when called, so a new record gets the vault that is the default at that moment
  // and not at the last render.
  const defaultVault = () => applyVaultConfig(defaultVaultToSaveSelector(store.getState()));

  // Makes one workspace with a terminal for each host: three hosts give one template with three
  // terminals. The last argument changes only the usage event, not the run.
  function runSnippetOnTargetHosts(snippet: Snippet, hosts: Host[], areSavedTargets: boolean): void {
    const template = new WorkspaceTemplate({
      label: snippet.displayLabel,
      workspaceTerminals: hosts.map((host) => WorkspaceTerminal.createFromSnippetHost(host, snippet)),
    });
    store.dispatch(
      openWorkspaceTemplate({
        template,
        workspaceMode: "snippet",
        connectionOrigin: "Run Snippet",
        workspaceOrigin: "Snippet Multi Execution",
      }),
    );
    store.dispatch(
      analytics("snippetMultiExecutionStarted", {
        ...run.current,
        numberOfSelectedHosts: hosts.length,
        usedSavedSnippetTargets: toYesOrNo(areSavedTargets),
      }),
    );
    void slider.onCloseSlider();
  }

  async function openSelectTargetsScreen(snippet: Snippet): Promise<void> {
    store.dispatch(analytics("snippetMultiExecutionTargetsOpened", run.current));
    // A snippet that is not stored yet can only come from the form that is open.
    if (snippet.local_id !== null && !(await open(snippet))) return;
    // Read after the await, so it tells where the form stands once it is open. A form that already
    // shows the targets gets no second dispatch.
    const route = previewByPageSelectors.snippet.formNavigation(store.getState())?.activeFormRoute;
    if (route !== "selectTargets") store.dispatch(openTargetsRoute("selectTargets"));
  }

  /** Runs the snippet on its saved targets, or asks for targets when none of them is left. */
  function executeSnippetOnHosts(snippet: Snippet, runSnippetOrigin: string): void {
    // Set before the two ways part, because both send these values with their events.
    run.current = { runSnippetOrigin, wizardID: crypto.randomUUID() };
    // The choice depends on the hosts that were found, not on the length of targetHosts, so
    // references that lead to no host end in the picker too.
    const hosts = hostsByHostReferencesSelector(store.getState(), snippet.targetHosts);
    if (hosts.length > 0) runSnippetOnTargetHosts(snippet, hosts, true);
    else void openSelectTargetsScreen(snippet);
  }

  return {
    executeSnippetOnHosts,
    // Leaves the ref alone, so the event carries the wizard id under which the picker was opened.
    runOnPickedHosts: (snippet: Snippet, hosts: Host[]) => runSnippetOnTargetHosts(snippet, hosts, false),
    async runListed(listed: Snippet, origin: string): Promise<void> {
      // A card already shows what was typed into the panel, so the run must use that too.
      await slider.saveOpenForm();
      // The listed object may be older than what the save has just stored. If the record is no
      // longer there, nothing runs.
      const stored = getStoredEntity(store.getState(), listed);
      if (stored) executeSnippetOnHosts(new Snippet(stored as Snippet), origin);
    },
    // Inside a package the snippet also takes over the vault settings of that package, otherwise
    // those of the default vault.
    createSnippet(inPackage: SnippetsPackage | undefined): void {
      store.dispatch(analytics("newSnippetButtonPressed", { createSnippetOrigin: "Snippets Screen" }));
      void open(
        new Snippet(inPackage ? { package: inPackage, ...applyVaultConfig(inPackage) } : defaultVault()),
      );
    },
    createPackage: () => void open(new SnippetsPackage(defaultVault())),
    openShellHistory: () => void slider.onOpenSlider({ formType: "historyCommands" }),
    edit(entity: SnippetOrPackage): void {
      // The card of a record that is not stored yet stands for the form that is open already.
      if (entity.local_id !== null) void open(entity);
    },
    async duplicate(snippets: Snippet[]): Promise<void> {
      // Saved first, so that edits still in the panel are stored before the copies are made.
      await slider.saveOpenForm();
      await noticingFailure(
        runner,
        "Nothing was duplicated",
        dispatchRequest(runner, duplicateSnippets, snippets),
      );
    },
    async remove(chosen: SnippetOrPackage[]): Promise<void> {
      const stored = chosen.filter(({ local_id }) => local_id !== null);
      // The list calls this for its delete key as well, without the menu's visibility test, so the
      // permission is checked here. A refusal stops the whole removal, not just a part of it.
      if (stored.length === 0 || !canDelete(stored, editableVaultsSelector(store.getState()))) return;
      await removeSnippets(runner, {
        snippets: stored.filter(isSnippet),
        snippetsPackages: stored.filter(isPackage),
      });
    },
  };
}
