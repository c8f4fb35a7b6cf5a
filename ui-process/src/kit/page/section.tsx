import type { ReactNode } from "react";
import { defineStyles } from "../define-styles.ts";
import { Typography } from "../text/typography.tsx";

export interface SectionContent {
  id: string;
  title: string;
  /** A component, so that an example can keep state. */
  Content: () => ReactNode;
}

const useStyles = defineStyles()({
  section: {
    // Some icons inherit their fill.
    fill: "currentColor",
    padding: "30px 30px 40px",
    background: "var(--main-bg)",
    color: "var(--text-primary)",
  },
  rows: { display: "flex", flexDirection: "column", gap: 25, marginTop: 25 },
  row: { display: "flex", flexDirection: "column", gap: 10 },
  items: { display: "flex", flexWrap: "wrap", alignItems: "center", gap: 12 },
  top: { alignItems: "flex-start" },
  onColor: {
    padding: 10,
    borderRadius: "var(--corner-radius-medium)",
    background: "var(--dark-grey-5)",
    color: "var(--white)",
  },
  stage: {
    position: "relative",
    // Makes this the containing block of fixed elements, so that menus and dialogs can be shown open here.
    transform: "translate(0)",
    overflow: "hidden",
    borderRadius: "var(--corner-radius-medium)",
    background: "var(--surface-base)",
  },
});

export function Section({ id, title, Content }: SectionContent) {
  const { classes } = useStyles();
  return (
    <section id={id} className={classes.section}>
      <Typography variant="h2">{title}</Typography>
      <div className={classes.rows}>
        <Content />
      </div>
    </section>
  );
}

/** Examples that belong together, side by side. */
export function Examples({ title, top, children }: { title: string; top?: boolean; children: ReactNode }) {
  const { classes, cx } = useStyles();
  return (
    <div className={classes.row}>
      <Typography variant="body2" color="secondary">
        {title}
      </Typography>
      <div className={cx(classes.items, top && classes.top)}>{children}</div>
    </div>
  );
}

/** Shows its first control as if hovered, focused or pressed, in pictures. */
export function Forced({ state, children }: { state: "hover" | "focus" | "active"; children: ReactNode }) {
  return (
    <span data-forced={state} style={{ display: "contents" }}>
      {children}
    </span>
  );
}

/** A small frame for components that would otherwise cover the page. */
export function Stage({
  width,
  height,
  children,
}: {
  width: number | string;
  height: number;
  children: ReactNode;
}) {
  const { classes } = useStyles();
  return (
    <div className={classes.stage} style={{ width, height }}>
      {children}
    </div>
  );
}

/** For what is drawn over colours. */
export function OnColor({ children }: { children: ReactNode }) {
  const { classes, cx } = useStyles();
  return <div className={cx(classes.items, classes.onColor)}>{children}</div>;
}

export const longText =
  "A label that someone made much longer than anybody who drew this control would ever have thought of";
