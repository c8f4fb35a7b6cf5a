import { mdiClockFast, mdiLightningBolt } from "@mdi/js";
import type { ReactNode } from "react";
import { defineStyles } from "../../kit/define-styles.ts";
import { createPathIcon, type Icon } from "../../kit/icons/create-icon.tsx";
import { Typography } from "../../kit/text/typography.tsx";

export const timeSaving = {
  icon: createPathIcon("SavedTimeIcon", mdiClockFast, 20),
  description:
    "Connect to your servers in one click, use AI-powered autocomplete,\nsync your data across mobile and desktop",
};

export const collaboration = {
  icon: createPathIcon("LightningIcon", mdiLightningBolt, 20),
  description: "Share data across teammates, collaborate in terminal sessions",
};

const useStyles = defineStyles()({
  card: {
    display: "flex",
    alignItems: "center",
    gap: 15,
    padding: "15px 20px",
    borderRadius: "var(--corner-radius-large)",
    background: "var(--surface-additional-light)",
    whiteSpace: "pre-line",
    "& > svg": { flexShrink: 0 },
  },
  text: { flex: 1, minWidth: 0 },
});

interface FeatureCardProps {
  icon?: Icon;
  title: ReactNode;
  description: ReactNode;
  /** A control at its end. */
  children?: ReactNode;
}

export function FeatureCard({ icon: CardIcon, title, description, children }: FeatureCardProps) {
  const { classes } = useStyles();
  return (
    <div className={classes.card}>
      {CardIcon && <CardIcon />}
      <div className={classes.text}>
        <Typography color="main" fontSize={16}>
          {title}
        </Typography>
        <Typography variant="body2" color="secondary">
          {description}
        </Typography>
      </div>
      {children}
    </div>
  );
}
