/*
 * Draws one package of snippets as a full-width button for a list. The row keeps no state of its
 * own: whether it is open comes in as a prop, and a click only calls back, so the parent decides
 * what appears beneath it. The open state goes out twice, as aria-expanded, which the hover colour
 * rule reads too, and as the half turn of the arrow.
 */
import { snippetsPackagePresenter } from "#shared/records/presenters.ts";
import type { SnippetsPackage } from "#shared/records/snippets-package.ts";
import { DownArrowIcon, defineStyles, sidePanelTokens } from "../../kit/index.ts";
import { ellipsis, innerFocusRing } from "../../kit/shared-rules.ts";

/**
 * The label takes all the free width, while the count and the arrow refuse to shrink, so a long
 * name gives way before they do.
 */
const useStyles = defineStyles()({
  row: {
    display: "flex",
    alignItems: "center",
    gap: 10,
    width: "100%",
    height: 36,
    margin: "2px 0",
    padding: "0 10px",
    border: "none",
    borderRadius: "var(--corner-radius-medium)",
    background: sidePanelTokens.listSectionBackgroundColor.value,
    color: sidePanelTokens.listSectionColor.value,
    font: "inherit",
    "&:hover, &[aria-expanded=true]": { color: sidePanelTokens.listSectionColorHover.value },
    "&:focus-visible": innerFocusRing,
  },
  label: { flex: 1, fontWeight: 500, textAlign: "left", ...ellipsis },
  count: { flexShrink: 0, color: sidePanelTokens.listSectionSubtitleColor.value, fontSize: 12 },
  arrow: { flexShrink: 0, transition: "transform 0.2s" },
  turned: { transform: "rotate(180deg)" },
});

interface SnippetsPackageRowProps {
  snippetsPackage: SnippetsPackage;
  isExpanded: boolean;
  onToggle: () => void;
}

export function SnippetsPackageRow({ snippetsPackage, isExpanded, onToggle }: SnippetsPackageRowProps) {
  const { classes, cx } = useStyles();
  const { displayLabel } = snippetsPackage;
  return (
    <button type="button" aria-expanded={isExpanded} className={classes.row} onClick={onToggle}>
      <span title={displayLabel} className={classes.label}>
        {displayLabel}
      </span>
      <span className={classes.count}>{snippetsPackagePresenter.description(snippetsPackage)}</span>
      <DownArrowIcon className={cx(classes.arrow, isExpanded && classes.turned)} />
    </button>
  );
}
