import {
  Button,
  CheckIcon,
  DownArrowIcon,
  defineStyles,
  Popover,
  Typography,
  useContextMenu,
  useSidePanelColors,
} from "../../kit/index.ts";
import { terminalLook } from "../terminal-look.ts";
import { type DisableChoice, useAutocompleteToggle } from "./use-autocomplete-toggle.ts";

const disableChoices: [DisableChoice, string][] = [
  ["session", "Disable for this session"],
  ["day", "Disable for a day"],
  ["forever", "Disable"],
];

const useStyles = defineStyles()({
  row: { display: "flex", alignItems: "center", gap: 8, paddingLeft: 10 },
  badge: {
    marginRight: "auto",
    padding: "0 6px",
    borderRadius: "var(--corner-radius-small)",
    background: "var(--surface-additional-basic)",
    color: "var(--text-secondary)",
    fontSize: 11,
    lineHeight: "18px",
  },
  arrow: { transition: "transform 180ms" },
  turned: { transform: "rotate(180deg)" },
  popover: {
    "&&": {
      background: "var(--card-a)",
      boxShadow: "0 0 0 1px var(--border-basic), 0 4px 16px rgb(0 0 0 / 25%)",
    },
    display: "flex",
    flexDirection: "column",
    gap: 5,
    width: 280,
    marginTop: 5,
    padding: 15,
    boxSizing: "border-box",
  },
  text: { marginBottom: 5 },
});

/** Shows whether a terminal completes what is typed, and lets the user change that. */
export function AutocompleteStateControl({
  terminalId,
  focusTerminal,
}: {
  terminalId: string;
  focusTerminal: () => void;
}) {
  const { classes, cx } = useStyles();
  const colors = useSidePanelColors();
  const { isAvailable, isEnabled, enable, disable } = useAutocompleteToggle(terminalId);
  const { triggerRef, isOpened, openMenu, closeMenu } = useContextMenu();
  if (!isAvailable) return null;

  const choose = (choice?: DisableChoice) => {
    closeMenu();
    if (choice) return disable(choice);
    enable();
    // After the popover has given the focus back to its button.
    requestAnimationFrame(focusTerminal);
  };
  return (
    <div className={classes.row}>
      <Typography color="primary">Autocomplete</Typography>
      <span className={classes.badge}>Beta</span>
      <Button
        ref={triggerRef}
        size="medium"
        variant="ghost"
        aria-haspopup="dialog"
        aria-expanded={isOpened}
        rightIcon={<DownArrowIcon className={cx(classes.arrow, isOpened && classes.turned)} />}
        onClick={openMenu}
      >
        {isEnabled ? "Enabled" : "Disabled"}
      </Button>
      <Popover
        aria-label="Autocomplete settings"
        open={isOpened}
        anchorEl={triggerRef.current}
        anchorOrigin={{ vertical: "bottom", horizontal: "right" }}
        transformOrigin={{ vertical: "top", horizontal: "right" }}
        className={cx(colors, terminalLook, classes.popover)}
        onClose={closeMenu}
      >
        <Typography component="h3" bold color="primary">
          Autocomplete
        </Typography>
        <Typography color="secondary" fontSize={12} className={classes.text}>
          Instant access to your snippets, history, files, identities, CLI options, and arguments as you type
          in the terminal.
        </Typography>
        <Button size="medium" color="accent" leftIcon={isEnabled && <CheckIcon />} onClick={() => choose()}>
          {isEnabled ? "Enabled" : "Enable"}
        </Button>
        {isEnabled &&
          disableChoices.map(([choice, title]) => (
            <Button key={choice} size="medium" onClick={() => choose(choice)}>
              {title}
            </Button>
          ))}
      </Popover>
    </div>
  );
}
