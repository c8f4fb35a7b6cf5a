/*
 * Shows a colour scheme as a theme item that opens the choice of another when clicked. The scheme
 * is looked up in the Redux store by the given value, and changes are left to the callbacks, so
 * the field keeps no state of its own. A reset button is added only if the record itself sets the
 * scheme.
 */
import { useSelector } from "react-redux";
import type { RootState } from "#shared/state/root-reducer.ts";
import { colorSchemeSelector } from "#shared/state/terminals-selectors.ts";
import { isDarkModeSelector } from "#shared/state/ui.ts";
import { mapSchemeToThemeData } from "../../kit/colors/theme-data.ts";
import { defineStyles } from "../../kit/define-styles.ts";
import { CloseIcon } from "../../kit/icons/interface-icons.tsx";
import { Tooltip } from "../../kit/popups/tooltip.tsx";
import { focusRing, inDark } from "../../kit/shared-rules.ts";
import { ThemeItem } from "./theme-item.tsx";

/**
 * The button is hidden by opacity, so it can still be reached with the keyboard and then shows
 * itself. Half its height of 14 pixels is taken off the 50% to centre it.
 */
const useStyles = defineStyles()({
  reset: {
    position: "absolute",
    top: "calc(50% - 7px)",
    right: 10,
    display: "flex",
    alignItems: "center",
    justifyContent: "center",
    width: 14,
    height: 14,
    padding: 0,
    border: "none",
    background: "none",
    color: "var(--dark-grey-3)",
    cursor: "pointer",
    opacity: 0,
    "[role=option]:hover &, &:focus-visible": { opacity: 1 },
    "&:focus-visible": focusRing,
    [inDark]: { color: "var(--dark-grey-7)", "&:hover": { color: "var(--white)" } },
  },
});

interface ThemeFieldProps {
  value?: string | null;
  onOpen: () => void;
  onRemove: () => void;
  disabled?: boolean;
  /** Who sets the scheme: the edited record itself, a group above it, or nobody. */
  source: "me" | "parent" | "global";
}

/** The scheme of a host or group, in its form. */
export function ThemeField({ value, onOpen, onRemove, disabled, source }: ThemeFieldProps) {
  const { classes } = useStyles();
  const scheme = useSelector((state: RootState) => colorSchemeSelector(state, value));
  const isDark = useSelector(isDarkModeSelector);
  const reset = (
    <Tooltip title="Reset" enterDelay={500} dark={isDark}>
      <button
        type="button"
        aria-label="Reset"
        className={classes.reset}
        onClick={(event) => {
          // The item that gets this button has onOpen as its click handler; a click that travelled
          // on to it would open the choice as well as reset.
          event.stopPropagation();
          onRemove();
        }}
      >
        <CloseIcon width={14} height={14} />
      </button>
    </Tooltip>
  );
  // For "parent" and "global" the adornment is false, which React does not draw: the record has no
  // scheme of its own to remove.
  return (
    <ThemeItem
      theme={mapSchemeToThemeData(scheme)}
      onClick={onOpen}
      disabled={disabled}
      endAdornment={source === "me" && reset}
    />
  );
}
