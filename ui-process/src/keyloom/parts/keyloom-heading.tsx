/*
 * Lays out the top of a Keyloom screen, an optional icon over a title and an optional text, and
 * offers a gradient style for single phrases.
 */
import type { ReactNode } from "react";
import { defineStyles, Typography } from "../../kit/index.ts";

export interface KeyloomHeadingProps {
  icon?: ReactNode;
  title: string;
  text?: ReactNode;
}

/**
 * `pre-line` keeps line breaks that a caller puts into `text`, while other runs of white space
 * still collapse.
 */
const useStyles = defineStyles()({
  heading: {
    display: "flex",
    flexDirection: "column",
    flexShrink: 0,
    alignItems: "center",
    gap: 8,
    textAlign: "center",
  },
  text: { maxWidth: 480, whiteSpace: "pre-line" },
});

/** How every screen of Keyloom begins. */
export function KeyloomHeading({ icon, title, text }: KeyloomHeadingProps) {
  const { classes } = useStyles();
  return (
    <div className={classes.heading}>
      {icon}
      <Typography component="h2" variant="h2" color="primary">
        {title}
      </Typography>
      {text && (
        <Typography color="secondary" className={classes.text}>
          {text}
        </Typography>
      )}
    </div>
  );
}

/** Text in Keyloom's gradient. */
export function Highlighted({ children }: { children: string }) {
  // `nowrap` holds the phrase together on one line, so the gradient isn't split by a line break.
  return (
    <Typography highlighter="keyloom-gradient" whiteSpace="nowrap">
      <mark>{children}</mark>
    </Typography>
  );
}
