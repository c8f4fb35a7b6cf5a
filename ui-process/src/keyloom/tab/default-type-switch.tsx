/*
 * Shows a bar with a switch that makes the displayed type the default, and gives it a shadow while
 * it floats over the list. The parent decides through `isDue` whether the offer stands, and the
 * bar collapses when it no longer does. An empty marker below the bar tells the two positions
 * apart: while the marker is out of view, the bar is held at the bottom edge.
 */
import { useEffect, useRef, useState } from "react";
import { changeKeyloomDefaultPasskeysType } from "#shared/actions/keyloom.ts";
import type { PasskeyTypeName } from "#shared/records/passkey-types.ts";
import { HelpIcon } from "../../kit/icons/interface-icons.tsx";
import { CircularProgress, Collapse, defineStyles, Switcher, Tooltip } from "../../kit/index.ts";
import { floatingShadow } from "../../kit/shared-rules.ts";
import { useRequest } from "../parts/use-request.ts";
import { useKeyloomAnalytics } from "../use-keyloom-analytics.ts";

const HELP =
  "Your profile link without a type lists the passkeys of the default type, and connections try it first.";

/**
 * The bar sticks 10 px above the edge, as 30 px of padding less 20. The marker's margin of -15
 * cancels the 15 px gap that `DetailsView` puts between its children, so the marker adds no space.
 */
const useStyles = defineStyles()({
  // Offsets count from the page's padding, which is 30 px.
  sticky: {
    position: "sticky",
    bottom: -20,
    borderRadius: "var(--corner-radius-large)",
    transition: "box-shadow 0.2s",
  },
  pinned: { boxShadow: floatingShadow },
  area: {
    position: "relative",
    padding: "12px 15px 12px 23px",
    borderRadius: "var(--corner-radius-large)",
    background: "var(--entity-item-background)",
  },
  label: { display: "inline-flex", alignItems: "center", gap: 6 },
  help: { display: "flex", color: "var(--text-secondary)" },
  progress: { position: "absolute", inset: 0, margin: "auto" },
  marker: { marginTop: -15 },
});

/** Offers to make the shown type the default. It stays in view below a long list. */
export function DefaultTypeSwitch({ type, isDue }: { type: PasskeyTypeName; isDue: boolean }) {
  const { classes, cx } = useStyles();
  const { wizard_id } = useKeyloomAnalytics();
  const change = useRequest(changeKeyloomDefaultPasskeysType);
  const [marker, isPinned] = useIsOutOfView();
  const label = (
    <span className={classes.label}>
      Make this passkey type the default
      <Tooltip title={HELP}>
        <span className={classes.help}>
          <HelpIcon />
        </span>
      </Tooltip>
    </span>
  );
  // The switch is off only while the offer stands and nothing runs. A click turns it on and
  // disables it, which prevents a second request. Success ends `isDue`, so it stays on while the
  // bar collapses; after a failure `isDue` still holds and it goes off again.
  return (
    <>
      <Collapse in={isDue} unmountOnExit className={cx(classes.sticky, isPinned && classes.pinned)}>
        <div className={classes.area}>
          <Switcher
            fullWidth
            label={label}
            checked={change.isRunning || !isDue}
            disabled={change.isRunning || !isDue}
            onChange={() => change.send({ type, wizard_id })}
          />
          {change.isRunning && <CircularProgress className={classes.progress} />}
        </div>
      </Collapse>
      <div ref={marker} className={classes.marker} />
    </>
  );
}

/**
 * Returns a ref for the element to watch, and whether that element is out of view. Until the
 * observer first reports, it counts as in view.
 */
function useIsOutOfView() {
  const element = useRef<HTMLDivElement>(null);
  const [isOutOfView, setOutOfView] = useState(false);
  useEffect(() => {
    // One call can bring several entries for the element, oldest first, so the last one holds the
    // present state.
    const observer = new IntersectionObserver((entries) => setOutOfView(!entries.at(-1)!.isIntersecting));
    // The marker is rendered outside the `Collapse`, even when nothing is due, so the ref is set
    // by now. Inside it, `unmountOnExit` could leave it null.
    observer.observe(element.current!);
    return () => observer.disconnect();
  }, []);
  return [element, isOutOfView] as const;
}
