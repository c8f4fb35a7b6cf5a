/*
 * Parses the typed line on each render and uses the result only to tell whether there is an
 * address to connect to. The text itself lives in the parent, which gets it through onChange and
 * does the connecting in onQuickConnect. When the parent answers that several entries fit, the
 * same event is passed on to move the user into the list.
 */
import type { KeyboardEvent, MouseEvent, Ref } from "react";
import { useSelector } from "react-redux";
import { parseQuickConnectHost } from "#shared/connecting/quick-connect.ts";
import { isUserAuthorizedSelector } from "#shared/state/user.ts";
import { Button, defineStyles, SearchIcon } from "../../kit/index.ts";
import { bareInput } from "../../kit/shared-rules.ts";

interface QuickConnectBarProps {
  value: string;
  onChange(value: string): void;
  /** Gives false if the line leaves a choice between entries of the list. */
  onQuickConnect(): boolean;
  onEnterList(event: KeyboardEvent | MouseEvent): void;
  inputRef: Ref<HTMLInputElement>;
}

const useStyles = defineStyles()({
  bar: { flexShrink: 0, padding: "12px 20px 2px", background: "var(--surface-high)" },
  field: {
    display: "flex",
    alignItems: "center",
    gap: 10,
    height: 38,
    padding: "0 7px 0 12px",
    borderRadius: "var(--corner-radius-medium)",
    background: "var(--surface-additional-basic)",
    color: "var(--text-secondary)",
    cursor: "text",
    transition: "box-shadow 0.15s, background-color 0.15s",
    "&:focus-within": { background: "none", boxShadow: "inset 0 0 0 1px var(--border-accent)" },
    "& > svg": { flexShrink: 0 },
  },
  input: {
    ...bareInput,
    flex: 1,
    color: "var(--text-primary)",
    fontSize: 14,
    textOverflow: "ellipsis",
    "&::-webkit-search-cancel-button": { display: "none" },
    "&::placeholder": { color: "var(--text-secondary)" },
  },
});

/** One field that searches the grid, and is a command line for connecting to an address. */
export function QuickConnectBar({
  value,
  onChange,
  onQuickConnect,
  onEnterList,
  inputRef,
}: QuickConnectBarProps) {
  const { classes } = useStyles();
  const isSignedIn = useSelector(isUserAuthorizedSelector);
  // The button and the Enter key share this result, so they agree on what can be connected. For
  // "ssh" alone there is no address: the button is disabled and Enter does nothing.
  const host = parseQuickConnectHost(value);
  // The order of the two checks matters: onQuickConnect has effects and must not run for a line
  // without an address. It can name enterList, declared below, because it runs only on a later
  // event.
  const connect = (event: KeyboardEvent | MouseEvent) => {
    if (host.address && !onQuickConnect()) enterList(event);
  };
  const enterList = (event: KeyboardEvent | MouseEvent) => {
    // The list would take this key press for one of its own.
    event.stopPropagation();
    // The browser would scroll the list by the same key.
    event.preventDefault();
    onEnterList(event);
  };
  return (
    <search className={classes.bar}>
      <label className={classes.field}>
        <SearchIcon />
        <input
          ref={inputRef}
          type="search"
          aria-label="Find a host or connect"
          className={classes.input}
          placeholder={
            isSignedIn
              ? "Find a host or ssh user@hostname..."
              : 'Type "ssh user@hostname -p port" to connect...'
          }
          autoComplete="off"
          spellCheck={false}
          value={value}
          onChange={({ target }) => onChange(target.value)}
          onKeyDown={(event) => {
            // While an input method is composing, Enter and the arrows belong to it. Acting on
            // them would connect to a half-typed word.
            if (event.nativeEvent.isComposing) return;
            if (event.key === "Enter") connect(event);
            // Needs no address, so that a plain search can be followed into the list too.
            if (event.key === "ArrowDown") enterList(event);
          }}
        />
        <Button size="small" color="accent" disabled={!host.address} onClick={connect}>
          Connect
        </Button>
      </label>
    </search>
  );
}
