/*
 * Draws a wide dashed button that reports one dropped file through `onDropFile`, while a click
 * remains an ordinary button click for the caller to handle. The drag events share one flag, which
 * does nothing but switch the highlight on and off.
 */
import { type ComponentPropsWithRef, type DragEvent, useState } from "react";
import { defineStyles } from "../define-styles.ts";

const useStyles = defineStyles()({
  dropArea: {
    display: "flex",
    flexDirection: "column",
    alignItems: "center",
    justifyContent: "center",
    gap: 10,
    width: "100%",
    minHeight: 120,
    padding: 20,
    border: "1px dashed var(--border-strong)",
    borderRadius: "var(--corner-radius-large)",
    background: "none",
    color: "var(--text-secondary)",
    cursor: "pointer",
    font: "inherit",
    fontSize: 14,
    transition: "border-color 0.1s, background-color 0.1s",
    "&:hover, &:focus-visible": { borderColor: "var(--button-accent)", outline: "none" },
    // The pointer passing over the content would count as leaving the area.
    "& > *": { pointerEvents: "none" },
  },
  draggedOver: { borderColor: "var(--button-accent)", background: "var(--cf-list-item-background)" },
});

export interface DropAreaProps extends ComponentPropsWithRef<"button"> {
  /** Gets the first of the dropped files. */
  onDropFile: (file: File) => void;
}

/** A button that also takes a dropped file. */
export function DropArea({ className, onDropFile, ...buttonProps }: DropAreaProps) {
  const { classes, cx } = useStyles();
  const [isDraggedOver, setDraggedOver] = useState(false);
  // The browser refuses a drop unless the drag events before it are cancelled, and would handle
  // the dropped file itself if the drop were not. The event's type sets the flag: "dragover" gives
  // true, "drop" gives false.
  const accept = (event: DragEvent) => {
    event.preventDefault();
    event.stopPropagation();
    setDraggedOver(event.type !== "drop");
  };
  // The caller's props come before the drag handlers and so cannot replace them.
  return (
    <button
      type="button"
      {...buttonProps}
      className={cx(classes.dropArea, className, isDraggedOver && classes.draggedOver)}
      onDragEnter={accept}
      onDragOver={accept}
      onDragLeave={() => setDraggedOver(false)}
      onDrop={(event) => {
        accept(event);
        // Dragged text carries no files, so `file` is undefined and nothing is reported.
        const [file] = event.dataTransfer.files;
        if (file) onDropFile(file);
      }}
    />
  );
}
