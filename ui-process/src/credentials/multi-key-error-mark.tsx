/*
 * Shows a danger-coloured icon with a tooltip; the icon's `aria-label` repeats the text for screen
 * readers, which may not announce the tooltip.
 */
import { defineStyles, Tooltip, WarningCircleIcon } from "../kit/index.ts";

const useStyles = defineStyles()({ mark: { display: "flex", color: "var(--universal-danger)" } });

/** Warns that the MultiKey is being retired. */
export function MultiKeyErrorMark() {
  return (
    <Tooltip title="MultiKey is deprecated">
      <span className={useStyles().classes.mark}>
        <WarningCircleIcon aria-label="MultiKey is deprecated" />
      </span>
    </Tooltip>
  );
}
