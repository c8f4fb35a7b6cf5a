/*
 * Draws one entry from what its presenter says: icon, label and description, with an optional part
 * at the end. That part is the caller's adornment or else a menu button, and hovering swaps it
 * with the parts it needs room from. Props that aren't used here go on to EntityItem, which is how
 * the callers' event handlers get there.
 */
import type { ComponentPropsWithoutRef } from "react";
import { defineStyles } from "../../kit/define-styles.ts";
import { CloudErrorIcon } from "../../kit/icons/interface-icons.tsx";
import { VellmarEntityIcon } from "../../kit/icons/vellmar-entity-icon.tsx";
import { EntityItem, ItemMenu } from "../../kit/lists/entity-item.tsx";
import { ItemLayout } from "../../kit/lists/item-layout.tsx";
import { ellipsis } from "../../kit/shared-rules.ts";
import { DelayedRender } from "./delayed-render.tsx";
import type { ItemProps } from "./item-props.ts";

/**
 * In milliseconds from the moment the button is due to be drawn, not from the start of a hover.
 */
const MENU_BUTTON_DELAY = 200;

/**
 * The item's hover rules refer to the class names of two rules further down, which is why these
 * are named in the type arguments. untilHover is empty but must exist, as it only marks what a
 * hover hides.
 */
const useStyles = defineStyles<void, "onHover" | "untilHover">()((_theme, _parameters, classes) => ({
  item: {
    display: "flex",
    alignItems: "center",
    height: 60,
    padding: "0 12px",
    [`&:hover .${classes.onHover}`]: { display: "flex" },
    [`&:hover .${classes.untilHover}`]: { display: "none" },
  },
  content: { flex: 1, background: "none" },
  title: { display: "flex", alignItems: "center", gap: 5 },
  label: ellipsis,
  placeholder: { color: "var(--text-secondary)", fontWeight: 400 },
  error: { flexShrink: 0, margin: "0 5px 0 10px", color: "var(--universal-danger)" },
  end: { display: "flex", flexShrink: 0, marginLeft: 10 },
  onHover: { display: "none" },
  untilHover: {},
}));

/**
 * The item's own onDoubleClick takes the item first. Leaving it out lets the div's handler, which
 * takes only the event, apply.
 */
type GridItemPresenterProps<Entity> = Omit<ItemProps<Entity>, "onDoubleClick"> &
  ComponentPropsWithoutRef<"div">;

/** Draws an entry, as a card or as a row; what the pointer does with it is the caller's business. */
export function GridItemPresenter<Entity>({
  item,
  presenter,
  displaySpinner,
  spinnerStatus,
  displayError,
  errorMessage,
  labelErrorIcon,
  endAdornment,
  alwaysShowEndAdornment,
  withoutContextMenu,
  onEdit,
  className,
  ...frameProps
}: GridItemPresenterProps<Entity>) {
  const { classes, cx } = useStyles();
  // Only null or undefined lets the menu button in; an adornment of false leaves the end empty.
  // Without an adornment, the button needs something to offer: an edit handler or an error.
  const end =
    endAdornment ??
    (!withoutContextMenu && (onEdit || displayError) && (
      <DelayedRender delay={MENU_BUTTON_DELAY}>
        <ItemMenu
          onEdit={onEdit && (() => onEdit(item))}
          displayError={displayError}
          errorMessage={errorMessage}
        />
      </DelayedRender>
    ));
  const label = presenter.label(item);
  // The description gives way on hover only if there is something at the end to make room for.
  const description = presenter.description(item, { className: end ? classes.untilHover : undefined });
  // Role and aria-selected stand before the spread, so a caller can replace them, whereas
  // className is merged.
  return (
    <EntityItem
      role="option"
      aria-selected={Boolean(frameProps.selected)}
      {...frameProps}
      className={cx(classes.item, className)}
    >
      <ItemLayout
        className={classes.content}
        icon={
          <VellmarEntityIcon
            icon={presenter.icon(item)}
            displaySpinner={displaySpinner}
            spinnerStatus={spinnerStatus}
          />
        }
        title={
          <span className={classes.title}>
            <span title={label} className={cx(classes.label, !label && classes.placeholder)}>
              {label || presenter.placeholder?.()}
            </span>
            {labelErrorIcon}
          </span>
        }
        subtitle={
          description && typeof description === "string" ? (
            <span title={description}>{description}</span>
          ) : (
            description
          )
        }
      />
      {displayError && (
        <CloudErrorIcon className={cx(classes.error, classes.untilHover)} aria-label="Cloud import failed" />
      )}
      {end && <span className={cx(classes.end, !alwaysShowEndAdornment && classes.onHover)}>{end}</span>}
    </EntityItem>
  );
}
