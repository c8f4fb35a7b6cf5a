/*
 * Lays out a form as a column: a header row with places at the left, middle and right, the
 * content, and buttons to save or go back. `Form` renders either a real form element or a plain
 * group, and both share one key handler that decides whether Escape and Enter reach the ancestors.
 * A submit button needs the real element around it; the submit event is then withheld from the
 * browser and from outer forms before the caller's handler runs.
 */
import type { ComponentPropsWithoutRef, KeyboardEvent, ReactNode, SubmitEvent } from "react";
import { Button, type ButtonProps } from "../buttons/button.tsx";
import { defineStyles } from "../define-styles.ts";
import { BackArrowIcon } from "../icons/interface-icons.tsx";
import { ellipsis, inDark } from "../shared-rules.ts";
import { Typography } from "../text/typography.tsx";

const useStyles = defineStyles()({
  form: { display: "flex", flexDirection: "column", minHeight: 0, height: "100%" },
  header: {
    position: "relative",
    zIndex: 1,
    display: "flex",
    flexShrink: 0,
    alignItems: "center",
    justifyContent: "space-between",
    minHeight: "var(--header-height)",
    padding: "4px 10px",
    background: "var(--surface-high)",
  },
  settingsHeader: { minHeight: "calc(var(--header-height) - 1px)", padding: "22px 20px 6px 15px" },
  border: {
    boxShadow: "0 0 0 1px var(--form-header-border, var(--light-grey-5))",
    [inDark]: { boxShadow: "0 0 0 1px var(--form-header-border, var(--dark-grey-4))" },
  },
  title: { flex: 1, minWidth: 0, ...ellipsis },
  left: {
    display: "flex",
    alignItems: "center",
    justifyContent: "flex-start",
    minWidth: 0,
    padding: "4px 10px 4px 0",
    borderRadius: 7,
    overflow: "hidden",
    "& > :last-child": { width: "100%" },
  },
  right: { display: "flex", flexShrink: 0, alignItems: "center", justifyContent: "flex-end", gap: 5 },
  headerTitle: {
    display: "flex",
    flexDirection: "column",
    minWidth: 0,
    paddingLeft: 5,
    color: "var(--light-grey-1)",
    ...ellipsis,
    [inDark]: { color: "var(--dark-grey-7)" },
  },
  terminalTitle: { color: "inherit", [inDark]: { color: "inherit" } },
  save: { display: "inline-block", "&::first-letter": { textTransform: "capitalize" } },
});

/** The settings window leaves room for its own title row. */
const isSettingsWindow = new URLSearchParams(location.search).get("type") === "preferences";

interface FormProps extends Omit<ComponentPropsWithoutRef<"form">, "onSubmit"> {
  /**
   * Without this handler, Escape passes on to the ancestors, such as a dialog that closes on it.
   */
  onEsc?: (event: KeyboardEvent) => void;
  /**
   * Its presence alone is enough to make `Form` render a real form element.
   */
  onSubmit?: (event: SubmitEvent<HTMLFormElement>) => void;
  /** Lets Enter reach the form's ancestors, for example as a dialog's default action. */
  handleEnterKey?: boolean;
  /** A form element even without `onSubmit`. */
  hasFormTag?: boolean;
}

/** The frame of a form. The keys that it handles do not propagate. */
export function Form({
  onEsc,
  onSubmit,
  handleEnterKey = false,
  hasFormTag = false,
  className,
  children,
  ...formProps
}: FormProps) {
  const { classes, cx } = useStyles();
  // Shared by both branches below. In the form branch it is spread after the caller's props, so an
  // `onKeyDown` passed to `Form` is replaced, not called as well.
  const frame = {
    className: cx(classes.form, className),
    onKeyDown: (event: KeyboardEvent<HTMLElement>) => {
      // In lower case, both "Escape" and the older name "Esc" contain "esc".
      const key = event.key.toLowerCase();
      if (onEsc && key.includes("esc")) {
        onEsc(event);
        event.stopPropagation();
      }
      // Stops only the propagation, not the default action, so Enter in a text field can still
      // submit the form.
      if (!handleEnterKey && key.includes("enter")) event.stopPropagation();
    },
  };

  // A group takes only the class and `aria-label` from the caller; other form attributes, such as
  // `id`, have no effect in this branch.
  if (!onSubmit && !hasFormTag) {
    return (
      // biome-ignore lint/a11y/useSemanticElements: a fieldset would add a border and could disable its fields
      <div {...frame} role="group" aria-label={formProps["aria-label"]}>
        {children}
      </div>
    );
  }
  return (
    <form
      {...formProps}
      {...frame}
      noValidate
      autoComplete="off"
      onSubmit={(event) => {
        // Without this the browser would load the form's target and lose the window's state. It
        // runs even when `hasFormTag` is set without an `onSubmit`.
        event.preventDefault();
        // React passes events up the component tree, even out of a portal, so submitting a
        // sub-form would otherwise run the outer form's handler too.
        event.stopPropagation();
        onSubmit?.(event);
      }}
    >
      {children}
    </form>
  );
}

interface FormHeaderProps {
  children?: ReactNode;
  left?: ReactNode;
  right?: ReactNode;
  showBorder?: boolean;
  className?: string;
}

/**
 * The title takes the free width and may shrink below the length of its text, while the right side
 * never shrinks, so a long title cannot push the buttons out.
 */
export function FormHeader({ children, left, right, showBorder, className }: FormHeaderProps) {
  const { classes, cx } = useStyles();
  return (
    <div
      className={cx(
        classes.header,
        isSettingsWindow && classes.settingsHeader,
        showBorder && classes.border,
        className,
      )}
    >
      {left && <div className={classes.left}>{left}</div>}
      {children && (
        <Typography bolder color="main" className={classes.title}>
          {children}
        </Typography>
      )}
      <div className={classes.right}>{right}</div>
    </div>
  );
}

interface HeaderTitleProps {
  title: ReactNode;
  /** Shown under the title, for example a record's vault. */
  children?: ReactNode;
  /** For headers drawn in a terminal's colours. */
  isTerminal?: boolean;
}

/**
 * For a terminal, the container and the title must both inherit their colour, since each sets one
 * of its own. The container does so for the dark theme separately, because its base class has a
 * dark rule.
 */
export function HeaderTitle({ title, children, isTerminal = false }: HeaderTitleProps) {
  const { classes, cx } = useStyles();
  return (
    <div className={cx(classes.headerTitle, isTerminal && classes.terminalTitle)}>
      <Typography bolder ellipsis color={isTerminal ? "inherit" : "main"}>
        {title}
      </Typography>
      {children}
    </div>
  );
}

/**
 * Size, colour and label are fixed, as they come after the caller's props; `type` comes before
 * them and can be changed.
 */
export function FormSaveButton(props: ButtonProps) {
  const { classes } = useStyles();
  return (
    <Button type="submit" {...props} size="small" color="accent">
      <span className={classes.save}>Save</span>
    </Button>
  );
}

/** The arrow that leads from a sub-form back to the form around it. */
export function FormBackButton(props: ButtonProps) {
  // Here the caller's props come last and may replace any default, including the label that names
  // this icon-only button for screen readers.
  return (
    <Button size="small" variant="ghost" iconOnly aria-label="Back" {...props}>
      <BackArrowIcon width={16} height={16} />
    </Button>
  );
}
