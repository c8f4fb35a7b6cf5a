import { defineStyles } from "../define-styles.ts";
import { ellipsis, inDark, innerFocusRing } from "../shared-rules.ts";
import { Typography } from "../text/typography.tsx";

interface ButtonRowSelectorProps {
  items: readonly string[];
  selectedItem: string;
  onClick: (item: string) => void;
  label?: string;
  info?: string;
  alwaysDark?: boolean;
  className?: string;
}

const dark = {
  "--bg": "var(--dark-grey-6)",
  "--border": "var(--dark-grey-7)",
  "--text": "var(--light-grey-7)",
};

const useStyles = defineStyles<void, "item" | "selected">()((_theme, _parameters, classes) => ({
  column: {
    "--bg": "var(--light-grey-6)",
    "--border": "var(--light-grey-4)",
    "--text": "var(--light-grey-1)",
    display: "flex",
    flexDirection: "column",
    gap: 5,
    width: "100%",
    minWidth: 0,
    [inDark]: dark,
  },
  alwaysDark: dark,
  label: { marginTop: 15 },
  info: { marginTop: 5 },
  control: {
    position: "relative",
    display: "grid",
    gridAutoColumns: "minmax(0, 1fr)",
    gridAutoFlow: "column",
    height: 26,
    border: "1px solid var(--border)",
    borderRadius: 7,
    background: "var(--bg)",
    color: "var(--text)",
  },
  item: {
    position: "relative",
    height: 25,
    marginTop: -0.5,
    padding: "0 6px",
    border: "none",
    borderRadius: "var(--corner-radius-small-increased)",
    background: "transparent",
    fontSize: 12,
    fontWeight: 500,
    lineHeight: "24px",
    transition: "background-color 0.3s, color 0.15s",
    ...ellipsis,
    "&:focus-visible": { ...innerFocusRing, background: "var(--light-grey-4)" },
    [`${inDark}:focus-visible`]: { background: "var(--dark-grey-7)" },
    // A line between two neighbours that are both unselected.
    [`.${classes.item}:not(.${classes.selected}) + &:not(.${classes.selected})::before`]: { opacity: 0.3 },
    "&::before": {
      content: '""',
      position: "absolute",
      top: "calc(50% - 8px)",
      left: 0,
      width: 1,
      height: 14,
      background: "var(--text)",
      opacity: 0,
      transition: "opacity 0.3s",
    },
  },
  selected: { zIndex: 1, color: "var(--white)", "&&:focus-visible": { background: "transparent" } },
  block: {
    position: "absolute",
    top: 0,
    bottom: 0,
    left: 0,
    boxSizing: "border-box",
    border: "0.5px solid rgb(0 0 0 / 20%)",
    borderRadius: "var(--corner-radius-small-increased)",
    background: "var(--button-accent)",
    boxShadow: "0 0.5px 1px rgb(0 0 0 / 20%)",
    transition: "transform 0.15s",
  },
  greenBlock: { background: "var(--green)" },
}));

/** One of a few values, all of them in view. */
export function ButtonRowSelector({
  items,
  selectedItem,
  onClick,
  label,
  info,
  alwaysDark,
  className,
}: ButtonRowSelectorProps) {
  const { classes, cx } = useStyles();
  const position = items.indexOf(selectedItem);
  return (
    <div className={cx(classes.column, alwaysDark && classes.alwaysDark, className)}>
      {label && (
        <Typography variant="body2" className={classes.label}>
          {label}
        </Typography>
      )}
      <div className={classes.control} role="radiogroup" aria-label={label}>
        <span
          className={cx(classes.block, alwaysDark && classes.greenBlock)}
          style={{
            width: `${100 / items.length}%`,
            transform: `translateX(${position * 100}%)`,
            visibility: position < 0 ? "hidden" : undefined,
          }}
        />
        {items.map((item) => (
          <ButtonRowSelectorItem
            key={item}
            item={item}
            isSelected={item === selectedItem}
            onClick={() => onClick(item)}
          />
        ))}
      </div>
      {info && (
        <Typography variant="body2" color="secondary" className={classes.info}>
          {info}
        </Typography>
      )}
    </div>
  );
}

interface ItemProps {
  item: string;
  isSelected: boolean;
  onClick: () => void;
}

function ButtonRowSelectorItem({ item, isSelected, onClick }: ItemProps) {
  const { classes, cx } = useStyles();
  return (
    // biome-ignore lint/a11y/useSemanticElements: a choice of the group that looks and acts like a button
    <button
      type="button"
      role="radio"
      aria-checked={isSelected}
      title={item}
      className={cx(classes.item, isSelected && classes.selected)}
      onClick={onClick}
    >
      {item}
    </button>
  );
}
