import type { ReactNode } from "react";
import { defineStyles } from "../../kit/define-styles.ts";
import { KitDialog } from "../../kit/dialogs/kit-dialog.tsx";

interface Size {
  width: number;
  height?: number;
}

const useStyles = defineStyles<Size>()((_theme, size) => ({
  sized: { ...size },
  // The program's own dialogs may be waiting for this one's answer.
  layer: { ".MuiModal-root:has(> &)": { zIndex: 3100 } },
}));

interface DialogFrameProps {
  label: string;
  /** Over a window: the size that it takes where there is room. Without a height, that of its content. */
  size: Size;
  onCancel: () => void;
  children: ReactNode;
}

/** The kit's dialog over everything else in the page. In a window of its own, it fills that window. */
export function DialogFrame({ label, size, onCancel, children }: DialogFrameProps) {
  const { classes, cx } = useStyles(size);
  const isAlone = document.body.classList.contains("dialog-window");
  return (
    <KitDialog
      open
      hideCloseButton
      ariaLabel={label}
      dismissOn={["escapeKeyDown"]}
      onClose={onCancel}
      layout={{ type: isAlone ? "stretched" : "centered", isEdgeToEdge: isAlone }}
      className={cx(classes.layer, !isAlone && classes.sized)}
    >
      {children}
    </KitDialog>
  );
}
