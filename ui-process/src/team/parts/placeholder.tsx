import Skeleton, { type SkeletonProps } from "@mui/material/Skeleton";
import { defineStyles } from "../../kit/index.ts";

const useStyles = defineStyles()({
  block: {
    flexShrink: 0,
    maxWidth: "100%",
    borderRadius: "var(--corner-radius-medium)",
    background: "var(--surface-additional-basic)",
  },
});

/** A waving block in the place of something that is about to show. */
export function Placeholder({ className, ...size }: Pick<SkeletonProps, "width" | "height" | "className">) {
  const { classes, cx } = useStyles();
  return (
    <Skeleton {...size} variant="rectangular" animation="wave" className={cx(classes.block, className)} />
  );
}
