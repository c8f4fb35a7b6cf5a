/*
 * Lists the notices from the store in whichever window was focused last, and picks a component for
 * each by its variant. A notice leaves the store at once when it is removed, but its element has
 * to stay until it has collapsed. For that, useLeavingSnacks remembers every snack it has seen,
 * and Snacks tells it to forget one when the animation is over.
 */
import Collapse from "@mui/material/Collapse";
import Fade from "@mui/material/Fade";
import { useRef } from "react";
import { useDispatch, useSelector } from "react-redux";
import type { RootState } from "#shared/state/root-reducer.ts";
import { removeSnackNotification, type SnackNotification } from "#shared/state/snacks.ts";
import { NOTICES_ANCHOR, type SnackColorMode } from "../../base/snacks/snack.tsx";
import { lastFocusedWindowSelector } from "../../base/window/window-focus-selectors.ts";
import { windowId } from "../../base/window/window-identity.ts";
import { useTerminalThemeColorsContext } from "../../kit/colors/terminal-theme-colors.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { useForceUpdate } from "../../kit/hooks/small-hooks.ts";
import { ReconnectSnack } from "../../sessions/reconnect/reconnect-snack.tsx";
import { useTerminalTabsContext } from "../title-bar/terminal-tabs-context.ts";
import { NoticeSnack } from "./notice-snacks.tsx";
import { UndoSnack } from "./undo-snack.tsx";

/**
 * Used both for fading the whole area and for collapsing single snacks.
 */
const TRANSITION_MS = 300;

const useStyles = defineStyles()({
  // Above dialogs, so that an undo button stays reachable.
  area: {
    position: "fixed",
    right: 20,
    // The first value is for a browser without anchor positioning.
    bottom: ["10px", `calc(anchor(${NOTICES_ANCHOR} top, 0px) + 10px)`],
    zIndex: 2100,
    display: "flex",
    flexDirection: "column",
    alignItems: "flex-end",
  },
  snack: { paddingBottom: 10 },
});

/** Shows the program's notices in the focused window. */
export function SnackbarController() {
  const { classes, cx } = useStyles();
  const { terminalColors } = useTerminalThemeColorsContext();
  // The other windows unmount their list after the fade, and with it the memory of leaving snacks.
  // On the next focus, the list starts again from the store.
  const isLastFocused = useSelector(lastFocusedWindowSelector) === windowId();
  return (
    <Fade in={isLastFocused} timeout={TRANSITION_MS} mountOnEnter unmountOnExit>
      <section aria-label="Notices" className={cx(classes.area, terminalColors)}>
        <Snacks />
      </section>
    </Fade>
  );
}

function Snacks() {
  const { classes } = useStyles();
  const dispatch = useDispatch();
  const snacks = useSelector((state: RootState) => state.snacks);
  const { themeColorsState } = useTerminalTabsContext();
  const colorMode = themeColorsState === "terminal" ? "adaptive" : "main";
  const { all, forget } = useLeavingSnacks(snacks);
  return all.map((snack) => {
    // Whatever is remembered but no longer in the store is on its way out. It is made inert, so
    // its buttons cannot be pressed during the animation.
    const isLeaving = !snacks.includes(snack);
    return (
      <Collapse
        key={snack.id}
        in={!isLeaving}
        appear
        timeout={TRANSITION_MS}
        onExited={() => forget(snack.id)}
      >
        <div className={classes.snack} inert={isLeaving}>
          <SnackOfVariant
            snack={snack}
            colorMode={colorMode}
            onRemove={() => void dispatch(removeSnackNotification(snack.id))}
          />
        </div>
      </Collapse>
    );
  });
}

/** The snacks, oldest first, including removed ones that are still animating out. */
function useLeavingSnacks(snacks: SnackNotification[]) {
  const known = useRef(new Map<string, SnackNotification>());
  const refresh = useForceUpdate();
  // Keyed by id, so a changed snack replaces its older version instead of appearing twice.
  for (const snack of snacks) known.current.set(snack.id, snack);
  // The plus signs turn the creation times into numbers for the subtraction.
  const all = [...known.current.values()].sort((one, other) => +one.createdAt - +other.createdAt);
  const forget = (id: string) => {
    known.current.delete(id);
    // Changing a ref does not render anything, so without this the collapsed element would stay in
    // the page.
    refresh();
  };
  return { all, forget };
}

interface SnackOfVariantProps {
  snack: SnackNotification;
  colorMode: SnackColorMode;
  onRemove: () => void;
}

/**
 * The two cases narrow the type, so the default branch passes on exactly the variants that
 * NoticeSnack accepts.
 */
function SnackOfVariant({ snack, ...props }: SnackOfVariantProps) {
  switch (snack.variant) {
    case "process":
      return <UndoSnack snack={snack} {...props} />;
    case "reconnect":
      return <ReconnectSnack snack={snack} {...props} />;
    default:
      return <NoticeSnack snack={snack} {...props} />;
  }
}
