// The pieces that every page of the settings window is built from.
import type { ComponentPropsWithRef, ReactNode } from "react";
import { defineStyles } from "../../kit/define-styles.ts";
import { Switcher } from "../../kit/selectors/switch.tsx";
import { scrollingArea } from "../../kit/shared-rules.ts";
import { Typography } from "../../kit/text/typography.tsx";

/**
 * The content fills its nearest positioned ancestor. Sections do not shrink, so a long page
 * overflows and scrolls instead of squeezing its cards. They are at most 700 pixels wide, or 620
 * once the window is 1000 or narrower; from 800 down, the padding around them shrinks too.
 */
const useStyles = defineStyles()({
  content: {
    position: "absolute",
    inset: 0,
    display: "flex",
    flexDirection: "column",
    alignItems: "center",
    gap: 15,
    padding: 30,
    scrollbarGutter: "stable both-edges",
    ...scrollingArea,
    "@media (max-width: 800px)": { padding: "15px 10px" },
  },
  section: {
    display: "flex",
    flexDirection: "column",
    flexShrink: 0,
    gap: 16,
    width: "100%",
    maxWidth: 700,
    padding: "22px 25px",
    borderRadius: "var(--corner-radius-large)",
    background: "var(--entity-item-background)",
    "@media (max-width: 1000px)": { maxWidth: 620 },
  },
  title: { margin: 0, fontSize: 16, fontWeight: 700, lineHeight: "24px" },
  // Keeps a description close to what it describes.
  text: { "h2 + &, & + &": { marginTop: -10 } },
  switch: { display: "flex", flexDirection: "column", gap: 2, "& label": { flex: 1 } },
  titleSwitch: { "& label": { fontSize: 16, fontWeight: 700, lineHeight: "24px" } },
  row: { display: "flex", alignItems: "center", justifyContent: "space-between", gap: 15 },
  controls: { display: "flex", flexWrap: "wrap", alignItems: "center", gap: 10 },
});

/** The scrolling container of one page. */
export function SettingsTabContent({ className, ...blockProps }: ComponentPropsWithRef<"div">) {
  const { classes, cx } = useStyles();
  // The caller's class is added to the page's own instead of replacing it, and anything else a div
  // accepts is passed on.
  return <div {...blockProps} className={cx(classes.content, className)} />;
}

/** A card that groups the settings of one topic. */
export function SettingsSection({ className, ...blockProps }: ComponentPropsWithRef<"section">) {
  const { classes, cx } = useStyles();
  return <section {...blockProps} className={cx(classes.section, className)} />;
}

/**
 * Has to stay an h2: the spacing rule for texts looks for that element right before them.
 */
export function SettingsTitle({ children }: { children: ReactNode }) {
  return <h2 className={useStyles().classes.title}>{children}</h2>;
}

/**
 * In a section, a text right after a title or another text sits 6 pixels below it: the gap of 16
 * less the margin of 10.
 */
export function SettingsText({ children }: { children: ReactNode }) {
  return (
    <Typography color="secondary" className={useStyles().classes.text}>
      {children}
    </Typography>
  );
}

/**
 * The caller holds the value: it passes `checked` in and learns of a change through `onChange`.
 */
interface SettingsSwitchProps {
  label: ReactNode;
  description?: ReactNode;
  checked: boolean;
  onChange(isOn: boolean): void;
  disabled?: boolean;
  /** The label is also the title of its section. */
  isTitle?: boolean;
}

export function SettingsSwitch({ description, isTitle, ...switchProps }: SettingsSwitchProps) {
  const { classes, cx } = useStyles();
  // With `isTitle` the label takes the size, weight and line height of `SettingsTitle`, but no h2
  // is added here. An absent or empty description leaves out the text element.
  return (
    <div className={cx(classes.switch, isTitle && classes.titleSwitch)}>
      <Switcher fullWidth {...switchProps} />
      {description && <SettingsText>{description}</SettingsText>}
    </div>
  );
}

/** A label at the start of a line and its controls at the end. */
export function SettingsRow({ label, children }: { label: ReactNode; children: ReactNode }) {
  // The controls share one wrapper, so the row spreads just two items, the label and the group.
  // Several buttons therefore stay together at the end, 10 pixels apart, and wrap when space runs
  // out.
  return (
    <div className={useStyles().classes.row}>
      <Typography>{label}</Typography>
      <SettingsControls>{children}</SettingsControls>
    </div>
  );
}

/** Buttons side by side. */
export function SettingsControls({ children }: { children: ReactNode }) {
  return <div className={useStyles().classes.controls}>{children}</div>;
}
