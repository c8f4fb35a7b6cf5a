import { useEffect, useMemo, useRef, useState } from "react";
import { useDispatch, useSelector } from "react-redux";
import { CommandPaletteFilter } from "#shared/records/list-constants.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { terminalTabsByStringSelectorWithFilter } from "#shared/state/terminals-selectors.ts";
import { KeyCaps, useShortcutKeys } from "../base/shortcuts/key-caps.tsx";
import { shortcutsBinder } from "../base/shortcuts/shortcuts-binder.ts";
import { windowId } from "../base/window/window-identity.ts";
import { defineStyles } from "../kit/define-styles.ts";
import { SearchIcon } from "../kit/icons/interface-icons.tsx";
import { useCombobox } from "../kit/selectors/use-combobox.ts";
import { bareInput } from "../kit/shared-rules.ts";
import { allHostsByStringSelectorWithFilter } from "../lists/filters/hosts-by-text.ts";
import { TabControl } from "../tabs/tab-control.tsx";
import { selectShownTerminal, selectThemeColorsState } from "../tabs/theme-colors-state.ts";
import {
  buildCommandPaletteGroups,
  countItems,
  findFirstTab,
  type PaletteGroup,
  rowAt,
} from "./palette-groups.ts";
import { PaletteResults } from "./palette-results.tsx";
import { requestCommandPaletteToggle } from "./palette-state.ts";
import { PaletteWindow } from "./palette-window.tsx";
import { type TypedAhead, typeAhead } from "./type-ahead.ts";
import { useChooseItem } from "./use-choose-item.ts";

const useStyles = defineStyles()({
  inputRow: { display: "flex", alignItems: "center", gap: 10, height: 44, padding: "0 12px 0 21px" },
  secondary: { flexShrink: 0, color: "var(--palette-secondary)" },
  input: {
    ...bareInput,
    flex: 1,
    fontSize: 14,
    "&::placeholder": { color: "var(--palette-secondary)" },
  },
  toolbar: {
    display: "flex",
    padding: "8px 18px",
    borderTop: "1px solid var(--palette-line)",
    "&:empty": { paddingBottom: 0 },
  },
  chip: { "--tab-control-size": "24px", padding: "0 8px", background: "var(--row-highlighted)" },
});

/** Finds a host or an open tab, or connects to what is typed. */
export function CommandPalette({
  filter,
  userInput = "",
}: {
  filter?: CommandPaletteFilter;
  userInput?: string;
}) {
  const { classes } = useStyles();
  const dispatch = useDispatch();
  const input = useRef<HTMLInputElement>(null);
  const isJumpTo = filter === CommandPaletteFilter.JUMP_TO;
  const [text, setText] = useState(userInput);
  const groups = useGroups(text);
  const count = countItems(groups);
  const scheme = useSelector((state: RootState) =>
    selectThemeColorsState(state, windowId()) === "terminal"
      ? selectShownTerminal(state, windowId())?.colorScheme
      : undefined,
  );

  // Another text or mode begins anew: "Jump to" at an open tab, rather than at the host to connect to once more.
  const query = `${filter} ${text}`;
  const start = isJumpTo ? findFirstTab(groups) : 0;
  const [selection, setSelection] = useState<{ query: string; position?: number }>({ query });
  if (selection.query !== query) setSelection({ query });
  const position = selection.query === query ? (selection.position ?? start) : start;
  const selected = Math.max(0, Math.min(position, count - 1));
  const select = (position: number) => setSelection({ query, position });

  const chooseItem = useChooseItem();
  const close = () => void dispatch(requestCommandPaletteToggle({ isOpen: false }));
  const setMode = (mode: CommandPaletteFilter | undefined, via: "Click" | "Backspace") =>
    void dispatch(
      requestCommandPaletteToggle({ isOpen: true, filter: mode, commandPaletteStateChangedVia: via }),
    );

  const combobox = useCombobox({
    isOpen: true,
    count,
    highlighted: selected,
    onHighlight: select,
    onChoose: (position, by) =>
      chooseItem(rowAt(groups, position)!.item, position, by === "key" ? "Enter" : "Click"),
    onClose: close,
    otherKeys: {
      // The focus stays here, and the toolbar has a single button.
      Tab: () => setMode(isJumpTo ? undefined : CommandPaletteFilter.JUMP_TO, "Click"),
      Backspace: text === "" && filter ? () => setMode(undefined, "Backspace") : undefined,
    },
  });
  useTypedAhead((typed) => {
    if ("text" in typed) setText(text + typed.text);
    else if (!combobox.press(typed.key) && typed.key === "Backspace")
      setText([...text].slice(0, -1).join(""));
  });

  return (
    <PaletteWindow input={input} scheme={scheme} onClose={close}>
      <div className={classes.inputRow}>
        <SearchIcon className={classes.secondary} />
        {isJumpTo && (
          <TabControl
            label="Jump to"
            isPressed
            className={classes.chip}
            onClick={() => setMode(undefined, "Click")}
          >
            Jump to
          </TabControl>
        )}
        <input
          ref={input}
          {...combobox.inputProps}
          className={classes.input}
          placeholder={isJumpTo ? "Jump to a host or tab" : "Search hosts or tabs"}
          spellCheck={false}
          value={text}
          onChange={({ target }) => setText(target.value)}
          onKeyDown={(event) => {
            if (!shortcutsBinder.getBoundShortcutFromEvent(event)) combobox.inputProps.onKeyDown(event);
          }}
        />
        <KeyCaps
          keys={useShortcutKeys(isJumpTo ? "jumpTo" : "commandPalette")}
          className={classes.secondary}
        />
      </div>
      <div className={classes.toolbar}>
        {!isJumpTo && (
          <TabControl
            label="Jump to"
            isPressed={false}
            className={classes.chip}
            onClick={() => setMode(CommandPaletteFilter.JUMP_TO, "Click")}
          >
            Jump to
          </TabControl>
        )}
      </div>
      <PaletteResults
        combobox={combobox}
        groups={groups}
        query={query}
        isJumpTo={isJumpTo}
        isOverTerminal={scheme !== undefined}
      />
    </PaletteWindow>
  );
}

function useGroups(text: string): PaletteGroup[] {
  const hosts = useSelector((state: RootState) => allHostsByStringSelectorWithFilter(state, text));
  const tabs = useSelector((state: RootState) =>
    terminalTabsByStringSelectorWithFilter(state, windowId(), text),
  );
  const homePath = useSelector((state: RootState) => state.navigation.homePath);
  return useMemo(
    () => buildCommandPaletteGroups({ text, hosts, tabs, homePath }),
    [text, hosts, tabs, homePath],
  );
}

/** Hands over what was typed while the palette opened: one piece for each render, so that Enter meets the rows of its text. */
function useTypedAhead(replay: (typed: TypedAhead) => void): void {
  const [replayedCount, setReplayedCount] = useState(0);
  useEffect(() => {
    const typed = typeAhead.take();
    if (!typed) return;
    replay(typed);
    setReplayedCount(replayedCount + 1);
  }, [replayedCount]);
}
