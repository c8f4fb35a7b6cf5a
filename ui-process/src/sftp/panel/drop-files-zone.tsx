import { mdiTrayArrowDown } from "@mdi/js";
import { createPathIcon } from "../../kit/icons/create-icon.tsx";
import { defineStyles, Typography } from "../../kit/index.ts";
import { PANEL_HEADER_HEIGHT } from "../header/sftp-panel-header.tsx";

const DownloadIcon = createPathIcon("DownloadIcon", mdiTrayArrowDown, 40);

const corners = ["left top", "right top", "left bottom", "right bottom"];

const useStyles = defineStyles()({
  zone: {
    position: "absolute",
    // The header stays readable: it says where the files would go.
    inset: `${PANEL_HEADER_HEIGHT}px 0 0`,
    zIndex: 2,
    display: "flex",
    flexDirection: "column",
    alignItems: "center",
    justifyContent: "center",
    gap: 15,
    background: "color-mix(in srgb, var(--entity-list-background) 88%, transparent)",
    color: "var(--text-secondary)",
    pointerEvents: "none",
    animation: "kit-fade-in 120ms both",
    transition: "color 0.15s, background-color 0.15s",
    // A frame of which only the corners show.
    "&::before": {
      content: '""',
      position: "absolute",
      inset: 20,
      border: "3px solid",
      borderRadius: "var(--corner-radius-large-increased)",
      mask: corners.map((corner) => `linear-gradient(#000 0 0) ${corner} / 50px 50px no-repeat`).join(),
      transition: "inset 0.15s",
    },
  },
  over: {
    background:
      "color-mix(in srgb, color-mix(in srgb, var(--entity-list-background), var(--blue) 10%) 92%, transparent)",
    color: "var(--text-accent)",
    "&::before": { inset: 28 },
  },
});

/** Shows that a panel would take what is being dragged. The panel itself receives the drop. */
export function DropFilesZone({ isOver }: { isOver: boolean }) {
  const { classes, cx } = useStyles();
  return (
    <div className={cx(classes.zone, isOver && classes.over)}>
      <DownloadIcon />
      <Typography variant="h3" color="inherit">
        Drop files here
      </Typography>
    </div>
  );
}
