/*
 * Shows the rules of the selected vaults as a searchable list, with the side panel and the start
 * dialog beside it. Stored rules and live forwardings come from the store separately and are
 * joined here by `local_id`, so a change of status redraws the list without touching a stored
 * rule. The rules are filtered, a new rule that is still being made is put in front, and the
 * result goes to the layout. List, context menu and panel act through the same `forms` and
 * `commands`.
 */
import { useMemo } from "react";
import { useSelector } from "react-redux";
import type { PortForwardingRule } from "#shared/records/port-forwarding-rule.ts";
import { PortForwardingRulePresenter } from "#shared/records/presenters.ts";
import { selectedPortForwardingRulesSelector } from "#shared/state/entity-selectors.ts";
import { openRuleOf, ruleStatus } from "#shared/state/port-forwardings.ts";
import { showVaultsEmptyScreenSelector } from "#shared/state/vaults.ts";
import type { UiState } from "../app/window/create-store-for-ui.ts";
import { defineStyles, EmptySearchScreen, icons, PlusIcon, ToolbarButtonWithMenu } from "../kit/index.ts";
import {
  EmptyListScreen,
  EntitiesContextMenu,
  EntityLists,
  FiltersHeader,
  filterEntities,
  getDefaultFilter,
  ListScreen,
  useEntitiesMenu,
  useListFilters,
  VirtualizedEntitiesLayout,
} from "../lists/index.ts";
import { NoVaultsSelectedScreen } from "../vaults/index.ts";
import { StartPortForwardingDialog } from "./running/start-port-forwarding-dialog.tsx";
import { PortForwardingSlider } from "./screen/port-forwarding-slider.tsx";
import { usePortForwardingForms } from "./screen/use-port-forwarding-forms.ts";
import { useRuleCommands } from "./screen/use-rule-commands.ts";
import { useRuleMenuItems } from "./screen/use-rule-menu-items.tsx";

const TITLE = "Port Forwarding";

/**
 * What the search looks at: besides the label, the rule's own text, so a search can find a rule by
 * words that its label lacks.
 */
const textsOf = ({ label, rule }: PortForwardingRule) => [label, rule];

const useStyles = defineStyles()({
  empty: { flex: 1, minHeight: 0 },
  running: {
    flexShrink: 0,
    width: 7,
    height: 7,
    margin: 3,
    borderRadius: "50%",
    background: "var(--universal-positive)",
    boxShadow: "0 0 0 3px var(--universal-positive-light)",
  },
});

/** The port forwarding rules of the selected vaults, and whether they run. */
export function PortForwardingsScreen({ onScreen }: { onScreen: boolean }) {
  const { classes } = useStyles();
  const isNoVaultSelected = useSelector(showVaultsEmptyScreenSelector);
  const rules = useSelector(selectedPortForwardingRulesSelector);
  const forwardings = useSelector((state: UiState) => state.portForwardings);
  const { filters, onFiltersChanged, layout } = useListFilters("portForwarding", getDefaultFilter);
  const forms = usePortForwardingForms();
  const commands = useRuleCommands(forms);
  const { menu, openMenu, closeMenu, menuProps } = useEntitiesMenu<PortForwardingRule>(TITLE, onScreen);
  const menuItems = useRuleMenuItems(menu, commands, { closeMenu });

  const { slider } = forms;
  const { filterEntitiesWithPreview, onCloseSlider } = slider;
  // A rule that is being made can come from the form or from the wizard, and either one puts a
  // preview into the list.
  const isPreviewShown = ["portForwarding", "wizard"].some((type) =>
    slider.shouldShowNewEntityPreview({ type }),
  );
  // Outside those two cases `forcedSelectedItem` is just passed to the layout and must not be
  // added to the list as an extra entry.
  const preview = isPreviewShown ? slider.forcedSelectedItem : undefined;

  // Rebuilt whenever the forwardings change, because label, description and icon look up live
  // state. The other parts come from the shared presenter unchanged.
  const presenter = useMemo(
    () => ({
      ...PortForwardingRulePresenter,
      // A label given by the user wins. Without one, the text of the open forwarding is shown, and
      // the shared presenter's label if there is none.
      label: (rule: PortForwardingRule) =>
        (!rule.label && openRuleOf(forwardings, rule.local_id)) || PortForwardingRulePresenter.label(rule),
      description: (rule: PortForwardingRule) =>
        openRuleOf(forwardings, rule.local_id) ?? PortForwardingRulePresenter.description(rule),
      // The status is set on a clone, so the record in the store stays as it is while the icon
      // reflects the live state.
      icon: (rule: PortForwardingRule) =>
        PortForwardingRulePresenter.icon(rule.clone({ status: ruleStatus(forwardings, rule.local_id) })),
    }),
    [forwardings],
  );
  const entitiesLists = useMemo(() => {
    const shown = filterEntitiesWithPreview(filterEntities(rules, filters, textsOf), "portForwarding");
    // Adds the live state to a card: a spinner while starting, and the green dot once connected.
    // The dot uses the icon slot next to the label that is named for errors; in other states that
    // slot gets `false` and stays empty.
    const injector = ({ local_id }: PortForwardingRule) => {
      const status = ruleStatus(forwardings, local_id);
      const mark = <span role="img" aria-label="Connected" className={classes.running} />;
      return { displaySpinner: status === "starting", labelErrorIcon: status === "connected" && mark };
    };
    // The preview is added after filtering, so a new rule stays at the front even if it does not
    // match the search.
    const entities = preview ? [preview, ...shown] : shown;
    return new EntityLists([{ listName: TITLE, entities, presenter, injector }]);
  }, [rules, filters, filterEntitiesWithPreview, preview, presenter, forwardings, classes]);

  const newRuleItems = () =>
    (["Local", "Remote", "Dynamic"] as const).map((type) => {
      // The icon's key is built from the type: "Local" gives `local_pf`. The form is opened with
      // the longer name that rules carry, such as "Local Rule".
      const TypeIcon = icons[`${type.toLowerCase()}_pf`]!.icon;
      return { name: `${type} Forwarding`, icon: <TypeIcon />, handler: () => forms.addRule(`${type} Rule`) };
    });
  // With no vault selected this is `false`, which takes away the filters and the button for a new
  // rule together.
  const header = !isNoVaultSelected && (
    <FiltersHeader tab="portForwarding" filters={filters} onFiltersChanged={onFiltersChanged}>
      <ToolbarButtonWithMenu onClick={forms.addInPreferredWay} menuItems={newRuleItems}>
        <PlusIcon width={14} height={14} />
        {" New forwarding"}
      </ToolbarButtonWithMenu>
    </FiltersHeader>
  );
  // The dialog stays mounted whatever the list shows, or a start would end with the choice of vaults.
  const panels = (
    <>
      <PortForwardingSlider forms={forms} commands={commands} presenter={presenter} />
      <StartPortForwardingDialog onScreen={onScreen} onEditRule={commands.editRule} />
    </>
  );
  // The order of the cases matters. No selected vault comes first, since the list of rules says
  // nothing then. The invitation to make a first rule needs an empty store and no preview, so that
  // a first rule in the making is drawn as a card. An empty result after that means the filters
  // hid everything.
  return (
    <ListScreen header={header} panel={panels}>
      {isNoVaultSelected ? (
        <NoVaultsSelectedScreen />
      ) : rules.length === 0 && !preview ? (
        <div className={classes.empty} onPointerUp={onCloseSlider}>
          <EmptyListScreen
            icon={icons.local_pf!.icon}
            title="Set up port forwarding"
            text="Reach a database, a web app or any other service through an SSH tunnel."
          />
        </div>
      ) : entitiesLists.lengthOfEntities === 0 ? (
        <EmptySearchScreen />
      ) : (
        <VirtualizedEntitiesLayout
          ref={slider.entitiesLayoutRef}
          currentScreenForAnalytics={TITLE}
          entitiesLists={entitiesLists}
          layout={layout}
          layoutSourceProps={{ onScreen, ...slider.layoutProps }}
          forcedSelectedItem={slider.forcedSelectedItem}
          onClickAway={onCloseSlider}
          onEdit={commands.editRule}
          onEnter={commands.toggleConnect}
          onDoubleClick={(rule) => commands.toggleConnect([rule])}
          onDelete={commands.removeRules}
          onMenu={openMenu}
        />
      )}
      <EntitiesContextMenu {...menuProps} menuItems={menuItems} />
    </ListScreen>
  );
}
