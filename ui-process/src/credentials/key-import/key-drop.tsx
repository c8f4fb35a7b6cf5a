import { type Ref, useState } from "react";
import { defineStyles, VellmarEntityIcon } from "../../kit/index.ts";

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
  },
  draggedOver: { borderColor: "var(--button-accent)", background: "var(--cf-list-item-background)" },
  // The pointer passing over the icon would count as leaving the area.
  icon: { pointerEvents: "none" },
});

interface KeyDropProps {
  ref?: Ref<HTMLButtonElement>;
  className?: string;
  onClick: () => void;
  onDropFile: (file: File) => void;
}

/** The area that takes a dropped key file, or asks for one when it is clicked. */
export function KeyDrop({ className, onDropFile, ...buttonProps }: KeyDropProps) {
  const { classes, cx } = useStyles();
  const [isDraggedOver, setDraggedOver] = useState(false);
  const accept = (event: React.DragEvent) => {
    event.preventDefault();
    event.stopPropagation();
    setDraggedOver(event.type !== "drop");
  };
  return (
    <button
      type="button"
      {...buttonProps}
      className={cx(classes.dropArea, isDraggedOver && classes.draggedOver, className)}
      onDragEnter={accept}
      onDragOver={accept}
      onDragLeave={() => setDraggedOver(false)}
      onDrop={(event) => {
        accept(event);
        const [file] = event.dataTransfer.files;
        if (file) onDropFile(file);
      }}
    >
      <VellmarEntityIcon icon="key" className={classes.icon} />
      Drag and drop a private key file to import
    </button>
  );
}
