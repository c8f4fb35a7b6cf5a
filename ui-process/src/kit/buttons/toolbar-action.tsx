import type { ReactNode } from "react";
import { defineStyles } from "../define-styles.ts";
import { Button } from "./button.tsx";

interface ToolbarActionProps {
  /** An icon of 14 by 14 pixels. */
  icon: ReactNode;
  name: string;
  onClick: () => void;
}

const useStyles = defineStyles()({
  name: { marginLeft: 10, "@container toolbar (max-width: 480px)": { display: "none" } },
  content: { display: "flex", alignItems: "center" },
});

/** A further action beside a toolbar's main one. In a narrow toolbar only its icon is left. */
export function ToolbarAction({ icon, name, onClick }: ToolbarActionProps) {
  const { classes } = useStyles();
  return (
    <Button size="medium" variant="ghost" aria-label={name} onClick={onClick}>
      <span className={classes.content}>
        {icon}
        <span className={classes.name}>{name}</span>
      </span>
    </Button>
  );
}
