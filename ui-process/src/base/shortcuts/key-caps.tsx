/*
 * Looks up the keys bound to a shortcut type and draws them as a row of key caps. A hook reads the
 * scheme from the Redux store, so a tooltip follows when the user rebinds its action. The
 * components that draw take a plain list of keys and know nothing of the store.
 */
import { useSelector } from "react-redux";
import type { ShortcutAction } from "#shared/shortcuts/available-actions.ts";
import { getFormattedShortcutKeys } from "#shared/shortcuts/keys.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { shortcutSelector } from "#shared/state/shortcuts.ts";
import { defineStyles } from "../../kit/define-styles.ts";

const useStyles = defineStyles()({
  title: { display: "flex", alignItems: "center", gap: 8 },
  keys: { display: "inline-flex", flexShrink: 0, gap: 3, verticalAlign: "middle" },
  key: {
    minWidth: 20,
    padding: "0 5px",
    border: "1px solid",
    borderColor: "color-mix(in srgb, currentcolor 25%, transparent)",
    borderRadius: "var(--corner-radius-extra-small)",
    fontFamily: "inherit",
    fontSize: 12,
    lineHeight: "18px",
    textAlign: "center",
  },
});

/** The keys that are bound to a shortcut type in the user's scheme. */
export function useShortcutKeys(shortcutType: ShortcutAction): string[] {
  // The formatting stays outside the selector: an array built inside it would be a new value at
  // every store update and render the component again each time.
  return getFormattedShortcutKeys(useSelector((state: RootState) => shortcutSelector(state, shortcutType)));
}

/**
 * The text of a key is also its React key, so a list must not name the same key twice.
 */
export function KeyCaps({ keys, className }: { keys: readonly string[]; className?: string }) {
  const { classes, cx } = useStyles();
  // Without keys there is no element at all, so a title beside it gets no stray gap.
  if (keys.length === 0) return null;
  return (
    <span className={cx(classes.keys, className)}>
      {keys.map((key) => (
        <kbd key={key} data-single={key.length === 1 || undefined} className={classes.key}>
          {key}
        </kbd>
      ))}
    </span>
  );
}

export function TitleWithKeys({ title, keys }: { title?: string; keys: readonly string[] }) {
  return (
    <span className={useStyles().classes.title}>
      {title}
      <KeyCaps keys={keys} />
    </span>
  );
}

/** The tooltip of a button that a shortcut can press, too. */
export function ShortcutTooltipTitle({ title, actionName }: { title: string; actionName: ShortcutAction }) {
  return <TitleWithKeys title={title} keys={useShortcutKeys(actionName)} />;
}
