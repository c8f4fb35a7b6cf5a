import {
  type KeyboardEvent,
  type ReactNode,
  type Ref,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { COMPACT_FLOW_WIDTH } from "#shared/connecting/constants.ts";
import { defineStyles } from "../../kit/define-styles.ts";
import { useResizeEvent } from "../../kit/hooks/use-resize-event.ts";
import { Tooltip } from "../../kit/popups/tooltip.tsx";
import { focusRing } from "../../kit/shared-rules.ts";

export interface SwitchOption {
  text: string;
  icon: ReactNode;
}

interface SegmentedSwitchProps<Value extends string> {
  options: readonly Value[];
  mappedOptions: Record<Value, SwitchOption>;
  value: Value;
  onChange: (value: Value) => void;
  /** Called for the down arrow, so that the page can move the focus to the control below. */
  onKeyDown?: () => void;
  innerRef?: Ref<HTMLDivElement>;
}

const useStyles = defineStyles()({
  track: {
    position: "relative",
    display: "flex",
    width: "100%",
    padding: 3,
    borderRadius: "var(--corner-radius-medium)",
    background: "var(--cf-list-item-background)",
    outline: "none",
    "&:focus-visible": focusRing,
  },
  indicator: {
    position: "absolute",
    top: 3,
    bottom: 3,
    borderRadius: "var(--corner-radius-small-medium)",
    background: "var(--button-accent)",
    transition: "left 0.2s ease, right 0.2s ease",
  },
  option: {
    position: "relative",
    display: "flex",
    flex: 1,
    alignItems: "center",
    justifyContent: "center",
    gap: 8,
    minWidth: "max-content",
    height: 30,
    padding: "0 8px",
    border: "none",
    background: "none",
    color: "var(--text-secondary)",
    cursor: "default",
    font: "inherit",
    fontSize: 14,
    fontWeight: 500,
    whiteSpace: "nowrap",
    transition: "color 0.2s",
    "&:hover": { color: "var(--text-primary)" },
  },
  active: { "&, &:hover": { color: "var(--white)" } },
});

/** Picks one of a few options. It is a single Tab stop; the arrow keys move within it. */
export function SegmentedSwitch<Value extends string>({
  options,
  mappedOptions,
  value,
  onChange,
  onKeyDown,
  innerRef,
}: SegmentedSwitchProps<Value>) {
  const { classes, cx } = useStyles();
  const track = useRef<HTMLDivElement>(null);
  const active = useRef<HTMLButtonElement>(null);
  const [edges, setEdges] = useState({ left: 3, right: 3 });
  const [isNarrow, setNarrow] = useState(false);
  const isCompact = isNarrow && options.length > 2;

  const measure = () => {
    if (!track.current || !active.current) return;
    const outer = track.current.getBoundingClientRect();
    const inner = active.current.getBoundingClientRect();
    setEdges({ left: inner.left - outer.left, right: outer.right - inner.right });
    setNarrow(outer.width <= COMPACT_FLOW_WIDTH);
  };
  useLayoutEffect(measure, [value, isCompact]);
  useResizeEvent(track, measure, { mode: "throttle", wait: 250 });
  useEffect(() => {
    if (typeof innerRef === "function") innerRef(track.current);
    else if (innerRef) innerRef.current = track.current;
  }, [innerRef]);

  const handleKey = (event: KeyboardEvent) => {
    const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key];
    if (event.key === "ArrowDown") onKeyDown?.();
    else if (step === undefined) return;
    else {
      const next = options[options.indexOf(value) + step];
      if (next) onChange(next);
    }
    event.preventDefault();
    event.stopPropagation();
  };

  return (
    <div
      ref={track}
      className={classes.track}
      tabIndex={0}
      role="radiogroup"
      aria-label="Authentication method"
      onKeyDown={handleKey}
    >
      <span className={classes.indicator} style={edges} />
      {options.map((option) => {
        const { text, icon } = mappedOptions[option];
        const isActive = option === value;
        const button = (
          // biome-ignore lint/a11y/useSemanticElements: the group is one control, whose options take no focus
          <button
            key={option}
            ref={isActive ? active : undefined}
            type="button"
            tabIndex={-1}
            role="radio"
            aria-checked={isActive}
            aria-label={text}
            className={cx(classes.option, isActive && classes.active)}
            onClick={() => !isActive && onChange(option)}
          >
            {icon}
            {!isCompact && text}
          </button>
        );
        return isCompact ? (
          <Tooltip key={option} title={text}>
            {button}
          </Tooltip>
        ) : (
          button
        );
      })}
    </div>
  );
}
