/*
 * Puts the Keychain screen together: a filterable list of keys and identities, with a side panel
 * for the one being edited. The slider controller is the shared centre, as the commands act on it,
 * the menus call the commands, and the list takes its selection and layout from it. An entity
 * still being created can be shown in the list as a preview. A request from another screen to open
 * the MultiKey's panel arrives through a flag in the store.
 */
import { useEffect } from "react";
import { useDispatch, useSelector } from "react-redux";
import type { MultiKey } from "#shared/records/multi-key.ts";
import { setTeamMultiKeyFormOpen, teamMultiKeyFormOpenSelector } from "#shared/state/multi-key.ts";
import { showVaultsEmptyScreenSelector } from "#shared/state/vaults.ts";
import { PageSlider, usePageSliderFormController, usePreviewedEntity } from "../forms/index.ts";
import { Button, EmptySearchScreen } from "../kit/index.ts";
import {
  EmptyListScreen,
  EntitiesContextMenu,
  FiltersHeader,
  getDefaultFilter,
  ListScreen,
  useEntitiesMenu,
  useListFilters,
  VirtualizedEntitiesLayout,
} from "../lists/index.ts";
import { NoVaultsSelectedScreen } from "../vaults/index.ts";
import { KeyIcon } from "./keychain-icons.tsx";
import { useMultiKey } from "./multikey/use-multi-key.ts";
import type { KeychainEntity, KeychainSliderOptions } from "./screen/keychain-entities.ts";
import { KeychainPanels } from "./screen/keychain-panels.tsx";
import { KeychainToolbar } from "./screen/keychain-toolbar.tsx";
import { useGuardedSlider } from "./screen/use-guarded-slider.ts";
import { type KeychainCommands, useKeychainCommands } from "./screen/use-keychain-commands.ts";
import { useKeychainLists } from "./screen/use-keychain-lists.tsx";
import { useKeychainMenus } from "./screen/use-keychain-menus.tsx";

/**
 * Defined outside the component, so that the list gets the same hook on every render.
 */
const useEditedEntity = (stored: KeychainEntity) => usePreviewedEntity("keychain", stored);

/** The keys and identities of the selected vaults. */
export function KeychainScreen({ onScreen }: { onScreen: boolean }) {
  const isNoVaultSelected = useSelector(showVaultsEmptyScreenSelector);
  // The guarded slider takes the place of the plain controller everywhere below, and guardRef has
  // to reach the panels for the guard to work with the open form.
  const { slider, guardRef } = useGuardedSlider(
    usePageSliderFormController<KeychainEntity, KeychainSliderOptions>({ sliderPage: "keychain" }),
  );
  const { formType = "", isSliderOpened } = slider;
  const commands = useKeychainCommands(slider);
  const { menu, openMenu, closeMenu, menuProps } = useEntitiesMenu<KeychainEntity>("Keychain", onScreen);
  // Built after the commands and the menu, since it needs the first to act and closeMenu to close
  // the second.
  const menus = useKeychainMenus(commands, closeMenu);
  const { filters, onFiltersChanged, layout } = useListFilters("keychain", getDefaultFilter);
  // For the MultiKey the highlighted entry is the entity in the form; for other forms it is the
  // one the slider has forced as selected.
  const openEntity = formType === "multikey" ? slider.editableEntity : slider.forcedSelectedItem;
  // Undefined unless the slider wants a preview, so the lists otherwise contain stored entities
  // alone.
  const newEntity = slider.shouldShowNewEntityPreview({ type: formType }) ? openEntity : undefined;
  const { lists, isEmpty } = useKeychainLists(filters, newEntity);
  useRequestedMultiKeyForm(commands.show);

  // Built before the branch below because both layouts use it: an open panel stays available when
  // no vault is selected.
  const panel = (
    <PageSlider controller={slider}>
      <KeychainPanels slider={slider} commands={commands} menuItems={menus.ofPanel} guardRef={guardRef} />
    </PageSlider>
  );
  // This return has to stay below the hooks, whose number must not change between renders.
  if (isNoVaultSelected) {
    return (
      <ListScreen header={null} panel={panel}>
        <NoVaultsSelectedScreen />
      </ListScreen>
    );
  }
  // Sorting is disabled while the panel is open.
  const header = (
    <FiltersHeader
      tab="keychain"
      filters={filters}
      disableSort={isSliderOpened}
      onFiltersChanged={onFiltersChanged}
    >
      <KeychainToolbar commands={commands} />
    </FiltersHeader>
  );
  // With nothing to list, isEmpty decides between the invitation to add credentials and the
  // message that the search found nothing. Enter opens an entry if exactly one is selected; with
  // several it does nothing. The context menu gets its items only while a menu is open.
  return (
    <ListScreen header={header} panel={panel}>
      {lists.lengthOfEntities > 0 ? (
        <VirtualizedEntitiesLayout
          ref={slider.entitiesLayoutRef}
          currentScreenForAnalytics="Keychain"
          entitiesLists={lists}
          layout={layout}
          layoutSourceProps={{ onScreen, ...slider.layoutProps }}
          forcedSelectedItem={openEntity}
          useEditedEntity={useEditedEntity}
          onClickAway={slider.onCloseSlider}
          onEdit={commands.edit}
          onDoubleClick={commands.edit}
          onEnter={([first, ...others]) => first && others.length === 0 && commands.edit(first)}
          onMenu={openMenu}
        />
      ) : isEmpty ? (
        <KeychainEmptyScreen commands={commands} />
      ) : (
        <EmptySearchScreen />
      )}
      <EntitiesContextMenu {...menuProps} menuItems={menu ? menus.ofSelection(menu) : []} />
    </ListScreen>
  );
}

/**
 * Offers the same commands as the rest of the screen, so a key generated or imported from here
 * opens in the same panel.
 */
function KeychainEmptyScreen({ commands }: { commands: KeychainCommands }) {
  return (
    <EmptyListScreen
      icon={KeyIcon}
      title="Add credentials"
      text="Store your keys and logins to connect to your servers quickly and securely."
      primaryButton={
        <Button color="accent" onClick={commands.generateKey}>
          Generate a key
        </Button>
      }
      secondaryButton={
        <Button variant="ghost" onClick={commands.addKey}>
          Import a key
        </Button>
      }
    />
  );
}

/** Opens the MultiKey's panel when another screen has asked for it. */
function useRequestedMultiKeyForm(show: (multiKey: MultiKey) => void): void {
  const dispatch = useDispatch();
  const isRequested = useSelector(teamMultiKeyFormOpenSelector);
  const { multiKey } = useMultiKey();
  // The flag is cleared before the panel opens, so one request opens it once; the run caused by
  // the clearing returns at the first line. If there is no MultiKey at that moment, the request is
  // used up and nothing opens. Depending on the flag alone keeps a later change of the MultiKey
  // from opening the panel unasked.
  useEffect(() => {
    if (!isRequested) return;
    dispatch(setTeamMultiKeyFormOpen(false));
    if (multiKey) show(multiKey);
  }, [isRequested]);
}
