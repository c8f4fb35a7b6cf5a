import { keyframes } from "@emotion/react";
import type { ReactNode } from "react";
import { Button, defineStyles, Tooltip, WarningCircleIcon } from "../../kit/index.ts";
import { ellipsis } from "../../kit/shared-rules.ts";
import { FileIcon } from "../file-icon.tsx";

export const PROGRESS_ROW_HEIGHT = 48;

interface ProgressListItemProps {
  name: string;
  extension: string;
  fileInfo?: string;
  modifiedDate?: string;
  error?: string;
  onErrorClick?: () => void;
  /** Without it there is no bar. */
  percentage?: number | "unknown";
  endAdornment?: ReactNode;
  actions?: ReactNode;
}

const sweep = keyframes({ from: { translate: "-100%" }, to: { translate: "100%" } });

const useStyles = defineStyles()({
  row: {
    display: "flex",
    flexShrink: 0,
    alignItems: "center",
    gap: 12,
    height: PROGRESS_ROW_HEIGHT,
    padding: "0 20px",
    borderTop: "1px solid var(--border-light)",
    background: "var(--surface-high)",
    boxSizing: "border-box",
    color: "var(--text-primary)",
    fontSize: 14,
  },
  texts: { flex: 1, minWidth: 60 },
  name: { lineHeight: "19px", ...ellipsis },
  detail: {
    color: "var(--text-secondary)",
    fontSize: 12,
    fontVariantNumeric: "tabular-nums",
    lineHeight: "16px",
    ...ellipsis,
  },
  track: {
    flex: "0 1 min(240px, 25%)",
    height: 4,
    overflow: "hidden",
    borderRadius: 2,
    background: "var(--surface-additional-basic)",
  },
  // Reports come once a second, so the bar glides from one to the next.
  bar: {
    height: "100%",
    background: "var(--button-accent)",
    transformOrigin: "left",
    transition: "scale 1s linear",
  },
  sweeping: { animation: `${sweep} 1.4s ease-in-out infinite` },
  actions: { display: "flex", flexShrink: 0, gap: 8 },
});

/** The row that copies, edited files and failed openings share. */
export function ProgressListItem({
  name,
  extension,
  fileInfo,
  modifiedDate,
  error,
  onErrorClick,
  percentage,
  endAdornment,
  actions,
}: ProgressListItemProps) {
  const { classes, cx } = useStyles();
  const known = percentage === "unknown" ? undefined : percentage;
  return (
    <li className={classes.row}>
      <FileIcon extension={extension} />
      <div className={classes.texts}>
        <div className={classes.name} title={name}>
          {name}
        </div>
        {fileInfo && (
          <div className={classes.detail} title={fileInfo}>
            {fileInfo}
          </div>
        )}
      </div>
      {error && (
        <Tooltip title={error} placement="top" describeChild disableInteractive>
          <Button
            size="medium"
            variant="ghost"
            color="destructive"
            leftIcon={<WarningCircleIcon width={16} height={16} />}
            onClick={onErrorClick}
          >
            Upload failed
          </Button>
        </Tooltip>
      )}
      {modifiedDate && <span className={classes.detail}>{modifiedDate}</span>}
      {!error && percentage !== undefined && (
        <div role="progressbar" aria-label={name} aria-valuenow={known} className={classes.track}>
          <div
            className={cx(classes.bar, known === undefined && classes.sweeping)}
            style={{ scale: `${(known ?? 100) / 100} 1` }}
          />
        </div>
      )}
      {endAdornment && <span className={classes.detail}>{endAdornment}</span>}
      {actions && <div className={classes.actions}>{actions}</div>}
    </li>
  );
}
