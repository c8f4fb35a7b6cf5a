import { HostPresenter } from "#shared/records/presenters.ts";
import { useViewState } from "../../base/events/view-state.ts";
import {
  BackArrowIcon,
  Button,
  DownArrowIcon,
  defineStyles,
  EntityIcon,
  IconButton,
  Input,
  SearchIcon,
} from "../../kit/index.ts";
import type { FolderBrowser } from "../panel/folder-browser.ts";
import type { SftpPanel } from "../panel/sftp-panel.ts";
import { FileActionsMenu } from "../table/file-actions-menu.tsx";
import type { FileAction } from "../table/use-file-actions.ts";
import { SftpPathControl } from "./sftp-path-control.tsx";

interface SftpPanelHeaderProps {
  panel: SftpPanel;
  browser: FolderBrowser;
  searchValue: string;
  onSearch: (text: string) => void;
  actions: FileAction[][];
  /** Called when the keyboard should go back to the table. */
  onLeave: () => void;
}

export const PANEL_HEADER_HEIGHT = 95;

const useStyles = defineStyles()({
  header: {
    flexShrink: 0,
    height: PANEL_HEADER_HEIGHT,
    padding: "0 14px",
    boxSizing: "border-box",
    borderBottom: "1px solid var(--border-light)",
    background: "var(--surface-high)",
    color: "var(--text-primary)",
  },
  top: { display: "flex", alignItems: "center", gap: 10, height: "var(--header-height)" },
  host: {
    "&&": { flexShrink: 1, minWidth: 70, marginRight: "auto", padding: "0 10px 0 4px", fontWeight: 700 },
  },
  hostIcon: {
    "&&": {
      width: 28,
      height: 28,
      borderRadius: "var(--corner-radius-small-medium)",
      "& svg": { scale: "0.78" },
    },
  },
  filter: {
    // It takes what the host's name leaves.
    flex: "1 0 90px",
    gap: 8,
    maxWidth: 170,
    boxSizing: "border-box",
    height: 30,
    padding: "0 10px",
    borderRadius: "var(--corner-radius-small-medium)",
    background: "var(--surface-additional-basic)",
    "&:focus-within": { boxShadow: "inset 0 0 0 1px var(--border-accent)" },
    "& svg": { flexShrink: 0, color: "var(--text-secondary)" },
    "& ::-webkit-search-cancel-button": { display: "none" },
  },
  arrow: { transition: "rotate 0.2s" },
  turned: { rotate: "180deg" },
  bottom: { display: "flex", alignItems: "center", paddingLeft: 3 },
  forward: { "&&": { marginRight: 6 }, "& svg": { rotate: "180deg" } },
});

export function SftpPanelHeader({
  panel,
  browser,
  searchValue,
  onSearch,
  actions,
  onLeave,
}: SftpPanelHeaderProps) {
  const { classes, cx } = useStyles();
  const { host } = useViewState(panel.state);
  const { history, historyIndex, isLoading } = useViewState(browser.state);
  const hostIcon = host && host !== "localhost" ? HostPresenter.icon(host) : "local";
  return (
    <header className={classes.header}>
      <div className={classes.top}>
        {/* It stays usable while loading: it is the way out of a host that no longer answers. */}
        <Button
          variant="ghost"
          className={classes.host}
          leftIcon={<EntityIcon icon={hostIcon} iconClassName={classes.hostIcon} />}
          rightIcon={<DownArrowIcon />}
          onClick={() => panel.pickHost()}
        >
          {panel.hostName}
        </Button>
        <Input
          type="search"
          placeholder="Filter"
          value={searchValue}
          disabled={isLoading}
          startAdornment={<SearchIcon />}
          className={classes.filter}
          inputProps={{ spellCheck: false }}
          onChange={({ target }) => onSearch(target.value)}
          onKeyDown={({ key }) => {
            if (key === "Escape") onSearch("");
            if (["Escape", "Enter", "ArrowDown"].includes(key)) onLeave();
          }}
        />
        <FileActionsMenu
          groups={actions}
          position="right"
          style={{ marginTop: 6 }}
          toggler={(isOpen) => (
            <Button
              size="medium"
              disabled={isLoading}
              rightIcon={<DownArrowIcon className={cx(classes.arrow, isOpen && classes.turned)} />}
            >
              Actions
            </Button>
          )}
        />
      </div>
      <div className={classes.bottom}>
        <IconButton
          size="medium"
          aria-label="Back"
          disabled={isLoading || historyIndex <= 0}
          onClick={() => browser.moveInHistory(-1)}
        >
          <BackArrowIcon />
        </IconButton>
        <IconButton
          size="medium"
          aria-label="Forward"
          className={classes.forward}
          disabled={isLoading || historyIndex >= history.length - 1}
          onClick={() => browser.moveInHistory(1)}
        >
          <BackArrowIcon />
        </IconButton>
        <SftpPathControl browser={browser} onLeave={onLeave} />
      </div>
    </header>
  );
}
