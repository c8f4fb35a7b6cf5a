/*
 * Shows the sharing state of one or more terminals, and for a single terminal also the button and
 * the popover with its menus. Which menu is open is kept in the store, not here, so the sharing
 * workflow can switch from the start menu to the list of participants by itself. A click reports
 * to analytics, brings the tab forward if needed and toggles the menu that fits. The popover then
 * follows from the store and from whether the tab is active.
 */
import ButtonBase from "@mui/material/ButtonBase";
import { type SyntheticEvent, useState } from "react";
import { useDispatch, useSelector } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { toYesOrNo } from "#shared/analytics/flags.ts";
import {
  closeOpenedMultiplayerWidgets,
  toggleMultiplayerWidgetOpened,
  toggleStartMultiplayerMenuOpened,
  updateStartMultiplayerMenuStatus,
} from "#shared/state/multiplayer.ts";
import {
  getConnectionByTerminalId,
  getTabWidgetState,
  isMultiplayerMenuOpen,
  isTabWidgetOpen,
} from "#shared/state/multiplayer-selectors.ts";
import { openTab } from "#shared/state/navigation.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { isShareable, type TerminalRecord } from "#shared/state/terminal-record.ts";
import { selectTabByTerminalId } from "#shared/state/terminals-selectors.ts";
import { getColorSchemeName } from "#shared/terminal/color-schemes.ts";
import { MULTIPLAYER_TITLE } from "#shared/terminal/multiplayer.ts";
import { useThemeColors } from "../../kit/colors/terminal-theme-colors.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { Popover } from "../../kit/popups/popover.tsx";
import { innerFocusRing, noDrag } from "../../kit/shared-rules.ts";
import { useMultiplayerColors } from "../multiplayer-colors.ts";
import { useParticipants } from "../participants.tsx";
import { SharingIcon } from "../sharing-icons.ts";
import { MultiplayerTabMenu } from "./multiplayer-tab-menu.tsx";
import { StartMultiplayerMenu } from "./start-multiplayer-menu.tsx";
import { WidgetIndicator } from "./widget-indicator.tsx";
import { useMenuStyles } from "./widget-styles.ts";

/**
 * `button&:hover` limits the hover colour to the clickable widget, as the plain count uses the
 * same class on a span. In the narrow layout the zero font size hides bare text, such as the
 * count, which the selector for child elements cannot reach.
 */
const useStyles = defineStyles()({
  widget: {
    display: "flex",
    flexShrink: 0,
    alignItems: "center",
    gap: 4,
    height: 22,
    padding: "0 4px",
    borderRadius: 6,
    color: "inherit",
    cursor: "default",
    fontFamily: "inherit",
    fontSize: 12,
    ...noDrag,
    "button&:hover": { background: "color-mix(in srgb, currentcolor 18%, transparent)" },
    "&:focus-visible": innerFocusRing,
    // A narrow list has room for one sign beside the terminal's name.
    "@container (width < 150px)": {
      fontSize: 0,
      "& > :not(:last-child), & [data-person-tile] ~ [data-person-tile]": { display: "none" },
    },
  },
  inactive: { opacity: 0.4, "&:hover, &:focus-visible, &[aria-expanded=true]": { opacity: 1 } },
});

interface MultiplayerTabWidgetProps {
  /** All of a tab, or the one of a pane or of an entry in a workspace's list. */
  terminals: readonly TerminalRecord[];
  /**
   * While false, a terminal that is not shared shows nothing, and no menu is open.
   */
  isCurrentTabActive: boolean;
}

/** Shows how a tab's or a pane's terminal is shared, and opens the menu for that. */
export function MultiplayerTabWidget({ terminals, isCurrentTabActive }: MultiplayerTabWidgetProps) {
  const { classes } = useStyles();
  const [first] = terminals;
  // A single terminal gets the full widget, shared or not. Otherwise only a count is shown: of
  // three terminals with two shared it reads 2. With none shared, or with an empty list, nothing
  // is drawn.
  if (first && terminals.length === 1)
    return <TerminalWidget terminal={first} isTabActive={isCurrentTabActive} />;
  const sharedCount = terminals.filter(({ isMultiplayer }) => isMultiplayer).length;
  if (sharedCount === 0) return null;
  return (
    <span role="status" aria-label="Shared terminals" className={classes.widget}>
      <SharingIcon />
      {sharedCount}
    </span>
  );
}

/** Events in the menu would otherwise select, drag or close the tab that it is rendered in. */
const stopHere = (event: SyntheticEvent) => event.stopPropagation();
/**
 * Spread on the element around both the button and the popover. Events bubble from the inside out,
 * so the handlers within still run before the event is stopped here.
 */
const staysInMenu = {
  onClick: stopHere,
  onContextMenu: stopHere,
  onDoubleClick: stopHere,
  onMouseDown: stopHere,
  onPointerDown: stopHere,
};

function TerminalWidget({ terminal, isTabActive }: { terminal: TerminalRecord; isTabActive: boolean }) {
  const { classes, cx } = useStyles();
  const { classes: menuClasses } = useMenuStyles();
  const { id: terminalId, colorScheme } = terminal;
  const { terminalColors } = useThemeColors(colorScheme);
  const dispatch = useDispatch();
  // Held as state instead of a ref, because setting it renders again and so hands the element to
  // the popover.
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  const session = useSelector((state: RootState) => getConnectionByTerminalId(state, terminalId));
  const state = useSelector((state: RootState) => getTabWidgetState(state, terminalId));
  const isStartMenuOpen = useSelector((state: RootState) => isMultiplayerMenuOpen(state, terminalId));
  const isMenuOpen = useSelector((state: RootState) => isTabWidgetOpen(state, terminalId));
  const tabId = useSelector((state: RootState) => selectTabByTerminalId(state, terminalId)?.id);
  // Called without a session as well, since hooks must not be skipped; the early return has to
  // stay below them.
  const participants = useParticipants(session);
  const colors = useMultiplayerColors(getColorSchemeName(colorScheme));
  // A session shows in background tabs too, whereas the offer to start one needs an active tab and
  // a shareable terminal.
  if (!session && !(isTabActive && isShareable(terminal))) return null;

  function open(): void {
    const properties = {
      isActiveMultiplayer: toYesOrNo(session),
      currentViewers: participants.members.length,
    };
    dispatch(analytics("multiplayerTabWidgetOpened", properties));
    // The popover requires an active tab, so a click in a background tab has to activate it for
    // the menu to appear.
    if (!isTabActive && tabId) dispatch(openTab(tabId));
    if (session) return void dispatch(toggleMultiplayerWidgetOpened({ sessionId: session.sessionId }));
    // Clears the status left by an earlier start before the menu is toggled, so that it does not
    // greet the user with an old "Copied".
    dispatch(updateStartMultiplayerMenuStatus({ terminalId }));
    dispatch(toggleStartMultiplayerMenuOpened({ terminalId }));
  }

  // Both menus share one popover, so either flag opens it. If a session exists while the start
  // menu is still flagged as open, the start menu stays, which leaves time to read that the link
  // was copied.
  const isOpen = isTabActive && (isStartMenuOpen || isMenuOpen);
  // Marks requests not yet seen, and only in a background tab. Comparing with `true` turns the
  // undefined of a missing session into false.
  const isUrgent = !isTabActive && session?.controlRequests.some(({ seenByHost }) => !seenByHost) === true;
  // With `display: contents` the span has no box of its own, so the button is laid out as a direct
  // child of the parent, while handlers and inherited styles on the span still work.
  return (
    <span style={{ display: "contents", ...colors }} {...staysInMenu}>
      <ButtonBase
        ref={setAnchor}
        disableRipple
        aria-label={MULTIPLAYER_TITLE}
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        className={cx(classes.widget, !session && classes.inactive)}
        // The keyboard stays in the terminal, and so returns there from the menu.
        onMouseDown={(event) => event.preventDefault()}
        onClick={open}
      >
        {session ? (
          <WidgetIndicator state={state} participants={participants} isUrgent={isUrgent} />
        ) : (
          <SharingIcon />
        )}
      </ButtonBase>
      <Popover
        open={isOpen}
        aria-label={MULTIPLAYER_TITLE}
        anchorEl={anchor}
        anchorOrigin={{ vertical: "bottom", horizontal: "center" }}
        transformOrigin={{ vertical: "top", horizontal: "center" }}
        disableBackdrop
        className={cx(terminalColors, menuClasses.menu)}
        onClose={() => dispatch(closeOpenedMultiplayerWidgets())}
      >
        <div style={colors}>
          {session && !isStartMenuOpen ? (
            <MultiplayerTabMenu session={session} participants={participants} />
          ) : (
            <StartMultiplayerMenu terminal={terminal} />
          )}
        </div>
      </Popover>
    </span>
  );
}
