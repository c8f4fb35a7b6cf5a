import { mdiChevronRight } from "@mdi/js";
import { Fragment, useState } from "react";
import type { FileEntry } from "#shared/files/file-entry.ts";
import { useViewState } from "../../base/events/view-state.ts";
import { createPathIcon } from "../../kit/icons/create-icon.tsx";
import {
  Button,
  type ButtonProps,
  DownArrowIcon,
  defineStyles,
  Input,
  Menu,
  MenuItem,
} from "../../kit/index.ts";
import { focusRing } from "../../kit/shared-rules.ts";
import { SftpIcon } from "../file-icon.tsx";
import type { FolderBrowser } from "../panel/folder-browser.ts";
import { pathSegments } from "./path-segments.ts";

const SeparatorIcon = createPathIcon("SeparatorIcon", mdiChevronRight, 12);

const useStyles = defineStyles()({
  control: {
    position: "relative",
    display: "flex",
    flex: 1,
    alignItems: "center",
    minWidth: 0,
    height: 30,
    paddingRight: 30,
  },
  edit: {
    position: "absolute",
    inset: 0,
    border: "none",
    borderRadius: "var(--corner-radius-small-medium)",
    background: "none",
    cursor: "text",
    "&:hover:enabled": { background: "var(--surface-hover-basic)" },
    "&:focus-visible": focusRing,
  },
  segment: { "&&": { flexShrink: 1, minWidth: 36, padding: "0 6px", fontWeight: 450 } },
  last: { "&&": { flexShrink: 0.2, fontWeight: 500 } },
  folder: { color: "var(--blue-light)" },
  separator: { flexShrink: 0, color: "var(--text-secondary)" },
  field: {
    flex: 1,
    height: 30,
    padding: "0 10px",
    borderRadius: "var(--corner-radius-small-medium)",
    background: "var(--surface-additional-basic)",
    boxShadow: "inset 0 0 0 1px var(--border-accent)",
  },
});

interface SftpPathControlProps {
  browser: FolderBrowser;
  /** Called when the control gives up the focus. */
  onLeave: () => void;
}

/** The current path as clickable segments. A click beside them turns it into a text field. */
export function SftpPathControl({ browser, onLeave }: SftpPathControlProps) {
  const { classes, cx } = useStyles();
  const { path, logicalDiskList, isLoading } = useViewState(browser.state);
  const [isTyping, setTyping] = useState(false);
  const hasDrives = logicalDiskList.length > 0;
  const goTo = (target: string) => {
    onLeave();
    void browser.goTo(target);
  };

  if (isTyping) {
    return (
      <Input
        autoFocus
        defaultValue={hasDrives ? path.replaceAll("/", "\\") : path}
        className={classes.field}
        inputProps={{ "aria-label": "path", spellCheck: false }}
        onFocus={({ target }) => target.select()}
        onBlur={() => setTyping(false)}
        onKeyDown={({ key, currentTarget }) => {
          if (key === "Enter") goTo(currentTarget.value);
          if (key === "Escape") onLeave();
        }}
      />
    );
  }

  const segments = pathSegments(path, hasDrives);
  return (
    <nav aria-label="Current folder" className={classes.control}>
      <button
        type="button"
        aria-label="path"
        disabled={isLoading}
        className={classes.edit}
        onClick={() => setTyping(true)}
      />
      {segments.map(({ label, tooltip, target }, index) => {
        const buttonProps: ButtonProps = {
          size: "small",
          variant: "ghost",
          title: tooltip,
          disabled: isLoading,
          leftIcon: <SftpIcon className={classes.folder} />,
          className: cx(classes.segment, index === segments.length - 1 && classes.last),
          children: label,
        };
        return (
          <Fragment key={index}>
            {index > 0 && <SeparatorIcon className={classes.separator} />}
            {index === 0 && hasDrives ? (
              <LogicalDiskMenu browser={browser} buttonProps={buttonProps} onChoose={goTo} />
            ) : (
              <Button {...buttonProps} onClick={() => goTo(target)} />
            )}
          </Fragment>
        );
      })}
    </nav>
  );
}

interface LogicalDiskMenuProps {
  browser: FolderBrowser;
  buttonProps: ButtonProps;
  onChoose: (drive: string) => void;
}

/** Asks for the drives at every opening, since they come and go. */
function LogicalDiskMenu({ browser, buttonProps, onChoose }: LogicalDiskMenuProps) {
  const [drives, setDrives] = useState<FileEntry[]>([]);
  return (
    <Menu
      toggler={<Button {...buttonProps} rightIcon={<DownArrowIcon />} />}
      anchorOrigin={{ vertical: "bottom", horizontal: "center" }}
      transformOrigin={{ vertical: "top", horizontal: "center" }}
      onOpen={() => browser.session.getLogicalDiskList().then(setDrives, () => setDrives([]))}
      onClose={() => setDrives([])}
    >
      {({ closeMenu }) =>
        drives.map(({ filename }) => (
          <MenuItem
            key={filename}
            onClick={() => {
              closeMenu();
              onChoose(filename);
            }}
          >
            {filename}
          </MenuItem>
        ))
      }
    </Menu>
  );
}
