import { mdiFileOutline, mdiFolder } from "@mdi/js";
import { useVirtualizer } from "@tanstack/react-virtual";
import { format } from "date-fns";
import { type KeyboardEvent, type MouseEvent, useEffect, useRef, useState } from "react";
import type { FileChoice, FolderContent, FolderEntry } from "#native/desktop-shell/file-choice.ts";
import { failureOf } from "#shared/failure.ts";
import { findByKey, listEntries, readableSize, selectEntries } from "../../base/desktop/folder-listing.ts";
import { shell } from "../../base/desktop/shell.ts";
import { Button } from "../../kit/buttons/button.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { Bar } from "../../kit/dialogs/bar.tsx";
import { DialogFooter } from "../../kit/dialogs/dialog-panel.tsx";
import { InputField } from "../../kit/forms/input-field.tsx";
import { createPathIcon } from "../../kit/icons/create-icon.tsx";
import { DownArrowIcon } from "../../kit/icons/interface-icons.tsx";
import { ellipsis, innerFocusRing } from "../../kit/shared-rules.ts";
import { Typography } from "../../kit/text/typography.tsx";
import { DialogFrame } from "./dialog-frame.tsx";

const FolderIcon = createPathIcon("FolderIcon", mdiFolder, 16);
const FileIcon = createPathIcon("FileIcon", mdiFileOutline, 16);

const ROW_HEIGHT = 32;

const useStyles = defineStyles()({
  body: { display: "flex", flex: 1, flexDirection: "column", minHeight: 0, padding: "0 30px 15px" },
  // The first name lines up with the title above it.
  trail: { display: "flex", flexWrap: "wrap", alignItems: "center", margin: "10px 0 10px -10px" },
  step: { display: "inline-flex", alignItems: "center" },
  arrow: { color: "var(--text-secondary)", transform: "rotate(-90deg) scale(0.8)" },
  list: {
    flex: 1,
    overflow: "auto",
    border: "1px solid var(--border-light)",
    borderRadius: "var(--corner-radius-medium)",
    "&:focus-visible": innerFocusRing,
  },
  rows: { position: "relative" },
  row: {
    position: "absolute",
    insetInline: 0,
    display: "grid",
    gridTemplateColumns: "16px 1fr 80px 115px",
    alignItems: "center",
    gap: 10,
    height: ROW_HEIGHT,
    padding: "0 10px",
    "&:hover": { background: "var(--surface-hover-light)" },
  },
  selected: { background: "var(--surface-accent)", "&:hover": { background: "var(--surface-accent)" } },
  unfit: { opacity: 0.4 },
  name: ellipsis,
  folder: { color: "var(--text-accent)" },
  file: { color: "var(--text-secondary)" },
  empty: { padding: 20, textAlign: "center" },
  field: { marginTop: 15 },
  // The label of the first button lines up with the list above it.
  footer: { padding: "15px 30px 15px 18px" },
});

interface FileChooserProps {
  choice: FileChoice;
  onAnswer: (paths: string[] | undefined) => void;
}

/** Lets the user pick files on this machine, because the browser's own chooser does not reveal their paths. */
export function FileChooser({ choice, onAnswer }: FileChooserProps) {
  const { classes } = useStyles();
  const [folder, setFolder] = useState<FolderContent>();
  const [selected, setSelected] = useState<string[]>([]);
  const [name, setName] = useState("");
  const [showsHidden, setShowsHidden] = useState(Boolean(choice.showsHidden));
  const [problem, setProblem] = useState("");
  const [isReplacing, setReplacing] = useState(false);
  const nameField = useRef<HTMLInputElement>(null);

  const open = async (path?: string) => {
    try {
      const content = await shell.listFolder(path);
      setFolder(content);
      setSelected([]);
      setProblem("");
      setReplacing(false);
      return content;
    } catch (error) {
      setProblem(failureOf(error).message);
    }
  };
  useEffect(() => {
    void open(choice.defaultPath).then((content) => {
      const isFile = content && choice.defaultPath && content.path !== choice.defaultPath;
      if (choice.kind === "save" && isFile) setName(choice.defaultPath!.split(/[\\/]/).at(-1)!);
      // Deferred until the name is rendered, so that focusing selects it.
      if (choice.kind === "save") setTimeout(() => nameField.current?.focus());
    });
  }, []);

  const isSaving = choice.kind === "save";
  const choosesFolders = choice.chooses === "folders";
  const entries = folder ? listEntries(folder.entries, choice, showsHidden) : [];

  const confirm = async (text = name) => {
    if (!folder) return;
    if (text) {
      const { path, kind } = await shell.findPath(folder.path, text);
      if (kind === "folder") {
        setName("");
        return open(path);
      }
      if (!isSaving) return setProblem("There is no such folder.");
      if (kind === "file" && !isReplacing) return setReplacing(true);
      return onAnswer([path]);
    }
    if (isSaving) return;
    const first = entries.find(({ path }) => path === selected[0]);
    if (first?.isFolder && !choosesFolders) return open(first.path);
    if (first) onAnswer(selected);
    else if (choosesFolders) onAnswer([folder.path]);
  };

  const select = (entry: FolderEntry, event: MouseEvent) => {
    setReplacing(false);
    if (isSaving) return entry.isFolder ? undefined : setName(entry.name);
    if (!entry.isFolder && choosesFolders) return;
    setSelected(
      selectEntries(
        selected,
        entry.path,
        entries.map(({ path }) => path),
        choice.allowsSeveral ? event : {},
      ),
    );
  };

  const enter = (entry: FolderEntry) => {
    if (entry.isFolder) return void open(entry.path);
    if (isSaving) void confirm(entry.name);
    else if (!choosesFolders) onAnswer([entry.path]);
  };

  const moveByKey = (event: KeyboardEvent) => {
    const parent = folder?.trail.at(-2);
    if (event.key === "Backspace" && parent) return void open(parent.path);
    if (event.key === "Enter") {
      // Otherwise the key would go on to press the button that opened this dialog, which gets the focus back.
      event.preventDefault();
      return void confirm();
    }
    const current = entries.findIndex(({ path }) => path === selected.at(-1));
    const next = findByKey(entries, current, event.key);
    if (!next) return;
    event.preventDefault();
    setSelected([next.path]);
  };

  const makeFolder = async () => {
    if (!folder || !name) return setProblem("Type the name of the new folder first.");
    try {
      const { path } = await shell.findPath(folder.path, name);
      await shell.makeFolder(path);
      setName("");
      await open(path);
    } catch (error) {
      setProblem(failureOf(error).message);
    }
  };

  const cancel = () => onAnswer(undefined);
  const title = choice.title ?? (isSaving ? "Save as" : choosesFolders ? "Choose a folder" : "Choose a file");
  const confirmLabel = choice.buttonLabel ?? (isSaving ? "Save" : choosesFolders ? "Choose" : "Open");
  return (
    <DialogFrame label={title} size={{ width: 780, height: 560 }} onCancel={cancel}>
      <Bar title={title} color="primary" endAdornment="close" onEndAdornmentClick={cancel} />
      <div className={classes.body}>
        <nav className={classes.trail}>
          {folder?.trail.map((step, position) => (
            <span key={step.path} className={classes.step}>
              {position > 0 && <DownArrowIcon className={classes.arrow} />}
              <Button size="small" variant="ghost" onClick={() => void open(step.path)}>
                {step.name}
              </Button>
            </span>
          ))}
        </nav>
        <EntryList
          {...{ entries, selected, choosesFolders }}
          folderPath={folder?.path}
          onSelect={select}
          onEnter={enter}
          onKeyDown={moveByKey}
        />
        {(isSaving || choosesFolders) && (
          <InputField
            fullWidth
            inputRef={nameField}
            onFocus={({ target }) => target.select()}
            className={classes.field}
            placeholder={isSaving ? "File name" : "Name of a new folder"}
            value={name}
            error={problem ? { message: problem } : null}
            warning={isReplacing}
            helperText={isReplacing && "There is a file of this name. Save again to replace it."}
            onChange={({ target }) => {
              setName(target.value);
              setReplacing(false);
              setProblem("");
            }}
            onKeyDown={(event) => {
              if (event.key === "Enter") void confirm();
            }}
          />
        )}
        {problem && !isSaving && !choosesFolders && <Typography color="error">{problem}</Typography>}
      </div>
      <DialogFooter
        className={classes.footer}
        left={
          <>
            <Button size="medium" variant="ghost" onClick={() => setShowsHidden(!showsHidden)}>
              {showsHidden ? "Hide hidden files" : "Show hidden files"}
            </Button>
            {(isSaving || choosesFolders) && (
              <Button size="medium" variant="ghost" onClick={makeFolder}>
                New folder
              </Button>
            )}
          </>
        }
        right={
          <>
            <Button size="medium" onClick={cancel}>
              Cancel
            </Button>
            <Button
              size="medium"
              color={isReplacing ? "destructive" : "accent"}
              onClick={() => void confirm()}
            >
              {isReplacing ? "Replace" : confirmLabel}
            </Button>
          </>
        }
      />
    </DialogFrame>
  );
}

interface EntryListProps {
  folderPath: string | undefined;
  entries: FolderEntry[];
  selected: string[];
  choosesFolders: boolean;
  onSelect: (entry: FolderEntry, event: MouseEvent) => void;
  onEnter: (entry: FolderEntry) => void;
  onKeyDown: (event: KeyboardEvent) => void;
}

/** Renders only the visible rows, because some folders hold tens of thousands of files. */
function EntryList({
  folderPath,
  entries,
  selected,
  choosesFolders,
  onSelect,
  onEnter,
  onKeyDown,
}: EntryListProps) {
  const { classes, cx } = useStyles();
  const list = useRef<HTMLDivElement>(null);
  const rows = useVirtualizer({
    count: entries.length,
    getScrollElement: () => list.current,
    estimateSize: () => ROW_HEIGHT,
    overscan: 10,
  });
  useEffect(() => list.current?.focus(), []);
  // Otherwise a folder that is opened from far down in a long list would show its end.
  useEffect(() => {
    list.current!.scrollTop = 0;
  }, [folderPath]);
  const lastSelected = entries.findIndex(({ path }) => path === selected.at(-1));
  useEffect(() => {
    if (lastSelected >= 0) rows.scrollToIndex(lastSelected);
  }, [lastSelected]);

  return (
    <div ref={list} className={classes.list} role="listbox" tabIndex={0} onKeyDown={onKeyDown}>
      {entries.length === 0 && (
        <Typography color="secondary" className={classes.empty}>
          Nothing here
        </Typography>
      )}
      <div className={classes.rows} style={{ height: rows.getTotalSize() }}>
        {rows.getVirtualItems().map(({ index, start }) => {
          const entry = entries[index]!;
          const Icon = entry.isFolder ? FolderIcon : FileIcon;
          const isSelected = selected.includes(entry.path);
          return (
            // biome-ignore lint/a11y/useKeyWithClickEvents: the list takes the keys of all its rows
            <div
              key={entry.path}
              role="option"
              tabIndex={-1}
              aria-selected={isSelected}
              className={cx(
                classes.row,
                isSelected && classes.selected,
                choosesFolders && !entry.isFolder && classes.unfit,
              )}
              style={{ top: start }}
              onClick={(event) => {
                // A row that leaves the screen would take the focus along.
                list.current!.focus();
                onSelect(entry, event);
              }}
              onDoubleClick={() => onEnter(entry)}
            >
              <Icon className={entry.isFolder ? classes.folder : classes.file} />
              <Typography className={classes.name}>{entry.name}</Typography>
              <Typography variant="body2" color="secondary">
                {entry.isFolder ? "" : readableSize(entry.size)}
              </Typography>
              <Typography variant="body2" color="secondary">
                {format(entry.modifiedAt, "yyyy-MM-dd HH:mm")}
              </Typography>
            </div>
          );
        })}
      </div>
    </div>
  );
}
