/*
 * Draws the list of packages and snippets with its header, side panel and context menu. The
 * records come from the store, pass the filters and the opened package, and end up as two lists in
 * one layout. Double click and Enter meet in one function that opens a package or runs a snippet,
 * while the other actions go to the shared commands. Which package is open is local state, and one
 * slider controller serves the commands, the layout and the panel, so that they agree on the open
 * form.
 */
import { useMemo, useState } from "react";
import { useSelector } from "react-redux";
import { snippetPresenter, snippetsPackagePresenter } from "#shared/records/presenters.ts";
import { snippetsPackagesSelector, snippetsSelector } from "#shared/state/entity-selectors.ts";
import { editableVaultsSelector, showVaultsEmptyScreenSelector } from "#shared/state/vaults.ts";
import { canUpdate } from "#shared/vaults/permissions.ts";
import { usePageSliderFormController, usePreviewedEntity } from "../forms/index.ts";
import { SnippetIcon } from "../kit/icons/interface-icons.tsx";
import { defineStyles, EmptySearchScreen, ToolbarAction, ToolbarButtonWithMenu } from "../kit/index.ts";
import {
  EmptyListScreen,
  EntitiesContextMenu,
  EntityLists,
  FiltersHeader,
  GroupPath,
  getDefaultFilter,
  ListScreen,
  useEntitiesMenu,
  useListFilters,
  VirtualizedEntitiesLayout,
} from "../lists/index.ts";
import { NoVaultsSelectedScreen } from "../vaults/index.ts";
import { SnippetsSlider } from "./screen/snippets-slider.tsx";
import { useDragToPackage } from "./screen/use-drag-to-package.ts";
import { isSnippet, type SnippetOrPackage, useSnippetCommands } from "./screen/use-snippet-commands.ts";
import { useSnippetMenuItems } from "./screen/use-snippet-menu-items.tsx";
import {
  getFilteredForPackageSnippets,
  getFilteredSnippets,
  getFilteredSnippetsPackages,
} from "./snippet-filters.ts";
import { HistoryIcon, PackageIcon } from "./snippet-icons.ts";

const TITLE = "Snippets";

/**
 * Stands outside the component so that the layout receives the same hook function on every render.
 */
const useEditedEntity = (stored: SnippetOrPackage) => usePreviewedEntity("snippet", stored);

const useStyles = defineStyles()({ empty: { flex: 1, minHeight: 0 } });

/** The snippets and packages of the selected vaults: where the user keeps scripts, and runs one on many hosts. */
export function SnippetsScreen({ onScreen }: { onScreen: boolean }) {
  const { classes } = useStyles();
  const isNoVaultSelected = useSelector(showVaultsEmptyScreenSelector);
  const editableVaults = useSelector(editableVaultsSelector);
  const snippets = useSelector(snippetsSelector);
  const packages = useSelector(snippetsPackagesSelector);
  const { filters, onFiltersChanged, layout } = useListFilters("snippets", getDefaultFilter);
  const slider = usePageSliderFormController<SnippetOrPackage>({ sliderPage: "snippet" });
  const commands = useSnippetCommands(slider);
  const dragProps = useDragToPackage();
  const { menu, openMenu, closeMenu, menuProps } = useEntitiesMenu<SnippetOrPackage>(TITLE, onScreen);
  // Only the vault entries are given closeMenu; the handlers of the other entries do not call it.
  const menuItems = useSnippetMenuItems(menu, commands, { closeMenu });

  // Null means the top level. Only the id is kept, and the package is looked up on each render, so
  // a renamed package shows its new name.
  const [packageId, setPackageId] = useState<number | null>(null);
  const openedPackage = packages.find(({ local_id }) => local_id === packageId);
  // Leads back to the top when the open package has left the list, for example after it was
  // removed. Setting state while rendering is allowed here because the condition is false as soon
  // as the id is null.
  if (packageId !== null && !openedPackage) setPackageId(null);

  const { onCloseSlider, forcedSelectedItem } = slider;
  // True while the form holds a new record of either kind, whose card is not in the store's lists
  // yet.
  const isPreviewShown = ["snippet", "snippetsPackage"].some((type) =>
    slider.shouldShowNewEntityPreview({ type }),
  );
  const preview = isPreviewShown ? forcedSelectedItem : undefined;
  const entitiesLists = useMemo(() => {
    // Filtering comes first and the package second, so a search inside a package finds only
    // snippets of that package.
    const found = getFilteredSnippets(snippets, filters);
    const shownSnippets: SnippetOrPackage[] = openedPackage
      ? getFilteredForPackageSnippets(found, openedPackage)
      : found;
    const shownPackages: SnippetOrPackage[] = openedPackage
      ? []
      : getFilteredSnippetsPackages(packages, filters);
    // Added after the filters, so the card of a new record is seen even if it does not match the
    // search. The push changes the array in place, which is why the filters have to return arrays
    // of their own and not the one from the store.
    if (preview) (isSnippet(preview) ? shownSnippets : shownPackages).push(preview);
    return new EntityLists<SnippetOrPackage>([
      { listName: "Packages", entities: shownPackages, presenter: snippetsPackagePresenter },
      { listName: TITLE, entities: shownSnippets, presenter: snippetPresenter },
    ]);
  }, [snippets, packages, filters, openedPackage, preview]);

  function activate(entity: SnippetOrPackage, origin: string): void {
    // A card that is not stored yet has no id to open and no record to run.
    if (entity.local_id === null) return;
    if (isSnippet(entity)) return void commands.runListed(entity, origin);
    setPackageId(entity.local_id);
    // The search that found the package would otherwise go on inside it: "Chores" finds the
    // package Chores but would hide a snippet in it that is called Sign.
    onFiltersChanged({ search: "" });
  }

  // The order does not matter to React, which applies the state change after this handler, but
  // both steps belong together: the preview card of a package goes into the list of packages.
  function createPackage(): void {
    // Packages are listed only at the top.
    setPackageId(null);
    commands.createPackage();
  }

  // At the top level this is false, since a new record then goes to the default vault. Inside a
  // package the right to change that package decides.
  const isReadOnly = openedPackage !== undefined && !canUpdate(openedPackage, editableVaults);
  const header = (
    <FiltersHeader tab="snippets" filters={filters} onFiltersChanged={onFiltersChanged}>
      <ToolbarButtonWithMenu
        disabled={isReadOnly}
        onClick={() => commands.createSnippet(openedPackage)}
        menuItems={() => [
          {
            name: "New snippet package",
            icon: <PackageIcon />,
            disabled: isReadOnly,
            handler: createPackage,
          },
        ]}
      >
        <SnippetIcon width={14} height={14} />
        {" New snippet"}
      </ToolbarButtonWithMenu>
      <ToolbarAction icon={<HistoryIcon />} name="Shell History" onClick={commands.openShellHistory} />
    </FiltersHeader>
  );

  function drawEmptyScreen() {
    // Nothing found and nothing there are told apart by the unfiltered lists. With no records at
    // all, a search for "abc" still leads to the invitation to create a snippet; with one record
    // elsewhere, it leads to the empty search screen.
    if (filters.search && snippets.length + packages.length > 0) return <EmptySearchScreen />;
    return openedPackage ? (
      <EmptyListScreen
        icon={PackageIcon}
        title="Add snippets to this package"
        text="Organize your snippets by grouping related commands into packages to make them easier to find and manage."
      />
    ) : (
      <EmptyListScreen
        icon={SnippetIcon}
        title="Create snippet"
        text="Save your most used commands as snippets to reuse them in one click."
      />
    );
  }

  // Choosing the root of the path gives no group, so the id falls back to null. When the lists are
  // empty the layout with its onClickAway is not drawn, so the empty area closes the panel itself.
  // Enter acts only on a single chosen card, so that a larger selection does not start several
  // runs.
  const content = (
    <>
      <GroupPath
        rootLabel="All snippets"
        groups={openedPackage ? [openedPackage] : []}
        onClick={([chosen]) => setPackageId(chosen?.local_id ?? null)}
      />
      {entitiesLists.lengthOfEntities === 0 ? (
        <div className={classes.empty} onPointerUp={onCloseSlider}>
          {drawEmptyScreen()}
        </div>
      ) : (
        <VirtualizedEntitiesLayout
          {...dragProps}
          ref={slider.entitiesLayoutRef}
          currentScreenForAnalytics={TITLE}
          entitiesLists={entitiesLists}
          layout={layout}
          layoutSourceProps={{ onScreen, ...slider.layoutProps }}
          forcedSelectedItem={forcedSelectedItem}
          useEditedEntity={useEditedEntity}
          onClickAway={onCloseSlider}
          onEdit={commands.edit}
          onEnter={(entities) => entities.length === 1 && activate(entities[0]!, "SnippetCellEnter")}
          onDoubleClick={(entity) => activate(entity, "SnippetCellDoubleClick")}
          onDelete={commands.remove}
          onMenu={openMenu}
        />
      )}
    </>
  );
  // Without a selected vault the header and the lists give way to a notice, while the panel and
  // the context menu stay mounted.
  return (
    <ListScreen
      header={!isNoVaultSelected && header}
      panel={<SnippetsSlider slider={slider} commands={commands} />}
    >
      {isNoVaultSelected ? <NoVaultsSelectedScreen /> : content}
      <EntitiesContextMenu {...menuProps} menuItems={menuItems} />
    </ListScreen>
  );
}
