import type { ReactNode } from "react";
import { defineStyles } from "../kit/define-styles.ts";

interface ListScreenProps {
  header: ReactNode;
  /** The slider with the screen's forms; it takes its room from the rest. */
  panel?: ReactNode;
  /** The grid or an empty screen, with what stands above it. */
  children: ReactNode;
}

const useStyles = defineStyles()({
  screen: { position: "relative", display: "flex", height: "100%" },
  column: { display: "flex", flex: 1, flexDirection: "column", minWidth: 0 },
});

/** The frame of every screen that lists records. */
export function ListScreen({ header, panel, children }: ListScreenProps) {
  const { classes } = useStyles();
  return (
    <div className={classes.screen}>
      <div className={classes.column}>
        {header}
        {children}
      </div>
      {panel}
    </div>
  );
}
