/*
 * Draws one row of the shortcut list, either as key caps or as a field that captures new keys. A
 * transparent button covers the row and starts the edit. While it lasts, `Capture` is mounted with
 * a hidden input that holds the focus. Whatever takes the focus away within the window submits the
 * edit, so Enter, Escape and a click elsewhere share one way out.
 */
import { useRef } from "react";
import { getFormattedKeys } from "#shared/shortcuts/keys.ts";
import { KeyCaps } from "../../base/shortcuts/key-caps.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { WarningIcon } from "../../kit/icons/interface-icons.tsx";
import { Tooltip } from "../../kit/popups/tooltip.tsx";
import { innerFocusRing } from "../../kit/shared-rules.ts";
import { useKeyCapture } from "./use-key-capture.ts";

/**
 * `button` fills the row, which is why `row` is positioned relative. `input` is shrunk to one
 * pixel and made transparent rather than hidden with `display: none`, because it has to take the
 * focus to receive keys.
 */
const useStyles = defineStyles()({
  row: {
    position: "relative",
    display: "grid",
    gridTemplateColumns: "minmax(180px, 2fr) 3fr",
    alignItems: "center",
    gap: 20,
    minHeight: 40,
    margin: "0 -10px",
    padding: "0 10px",
    borderRadius: "var(--corner-radius-small-medium)",
    fontSize: 14,
  },
  header: { minHeight: 30, color: "var(--text-secondary)", fontSize: 12, fontWeight: 500 },
  editable: { "&:hover": { background: "var(--surface-hover-basic)" } },
  editing: { background: "var(--surface-hover-basic)" },
  button: {
    position: "absolute",
    inset: 0,
    border: "none",
    borderRadius: "inherit",
    background: "none",
    "&:focus-visible": innerFocusRing,
  },
  keys: { display: "flex", alignItems: "center", gap: 6, whiteSpace: "nowrap" },
  caps: {
    gap: 4,
    "& kbd": {
      minWidth: 22,
      height: 22,
      borderColor: "var(--border-basic)",
      borderRadius: "var(--corner-radius-small)",
      background: "var(--surface-additional-light)",
      fontSize: 10,
      fontWeight: 700,
      letterSpacing: 0.3,
      lineHeight: "20px",
      textTransform: "uppercase",
    },
    "& kbd[data-single]": { padding: 0, fontSize: 13, fontWeight: 500 },
  },
  quiet: { color: "var(--text-secondary)" },
  field: {
    flex: 1,
    height: 30,
    padding: "0 8px",
    border: "2px solid var(--border-accent)",
    borderRadius: "var(--corner-radius-small-medium)",
    lineHeight: "26px",
  },
  input: { position: "absolute", width: 1, height: 1, padding: 0, border: "none", opacity: 0 },
  warning: { display: "flex", color: "var(--text-warning)" },
});

/**
 * Reuses the row's grid, so the titles line up with the columns below.
 */
export function ColumnHeader() {
  const { classes, cx } = useStyles();
  return (
    <div className={cx(classes.row, classes.header)}>
      <span>Shortcut</span>
      <span>Action</span>
    </div>
  );
}

interface ShortcutRowProps {
  description: string;
  shortcut: string | null;
  /** Shown after the keys. A row that has it takes modifiers only. */
  suffix?: string;
  /**
   * Set by the parent, which keeps at most one row in this state.
   */
  isEditing: boolean;
  /** Names the action that would lose these keys. */
  findHolder(keys: string): string | undefined;
  onStart(): void;
  /** A cancelled edit submits the old shortcut. */
  onSubmit(shortcut: string | null): void;
}

/**
 * Pressing another row during an edit first moves the focus, which submits the running edit, and
 * the click that follows starts the new one.
 */
export function ShortcutRow(props: ShortcutRowProps) {
  const { description, shortcut, suffix, isEditing, onStart } = props;
  const { classes, cx } = useStyles();
  // Receives the focus when a key ends the edit. That blurs the input and so submits, and keyboard
  // users stay on the same row.
  const button = useRef<HTMLButtonElement>(null);
  return (
    // biome-ignore lint/a11y/useSemanticElements: a row of a list, not a set of fields
    <div
      role="group"
      aria-label={description}
      className={cx(classes.row, isEditing ? classes.editing : classes.editable)}
    >
      <span className={classes.keys}>
        {isEditing && <Capture {...props} leave={() => button.current?.focus()} />}
        {!isEditing && <KeyCaps keys={getFormattedKeys(shortcut)} className={classes.caps} />}
        {!isEditing && !shortcut && <span className={classes.quiet}>Disabled</span>}
        {suffix && <span className={classes.quiet}>+ {suffix}</span>}
      </span>
      <span>{description}</span>
      <button
        ref={button}
        type="button"
        aria-label={`Change ${description}`}
        className={classes.button}
        // A press on the row that is being edited leaves the focus in the capturing input.
        onMouseDown={(event) => isEditing && event.preventDefault()}
        onClick={() => !isEditing && onStart()}
      />
    </div>
  );
}

/**
 * Mounted for the length of one edit, so each edit begins with the row's current shortcut and no
 * keys are left over from an earlier one.
 */
function Capture({ shortcut, suffix, findHolder, onSubmit, leave }: ShortcutRowProps & { leave(): void }) {
  const { classes, cx } = useStyles();
  // `captured` is what is shown at the moment and may be modifiers that are still held. What gets
  // submitted is tracked inside the hook.
  const { captured, inputProps } = useKeyCapture({
    shortcut,
    modifiersOnly: Boolean(suffix),
    onSubmit,
    leave,
  });
  // Modifier rows are never checked. For an action, if another one holds Ctrl+K, capturing Ctrl+K
  // here returns that action's description, and the warning appears before anything is submitted.
  // With the keys cleared there is nothing to look up.
  const holder = !suffix && captured && findHolder(captured);
  return (
    <>
      <span className={cx(classes.field, !captured && classes.quiet)}>
        {getFormattedKeys(captured).join("+") || "Press keys"}
      </span>
      <input readOnly aria-label="Press the new shortcut" className={classes.input} {...inputProps} />
      {holder && (
        <Tooltip
          open
          placement="bottom-start"
          disableInteractive
          title={`This will disable "${holder}" shortcut`}
        >
          <span className={classes.warning}>
            <WarningIcon />
          </span>
        </Tooltip>
      )}
    </>
  );
}
