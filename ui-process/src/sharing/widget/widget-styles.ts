/*
 * Holds the looks of both sharing menus, from the popover's frame down to rows, badges and
 * buttons. Neutral tones come from the terminal's theme, signal tones from the multiplayer
 * colours. Small classes such as `bold`, `red` and `hint` are meant to be added to a base class.
 * `hint` is declared as a type parameter so that `row` can refer to it: the element is transparent
 * until its row is hovered or it gets keyboard focus, and keeps its place meanwhile.
 */
import { themeColors } from "../../kit/colors/terminal-theme-colors.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { ellipsis, focusRing } from "../../kit/shared-rules.ts";
import { multiplayerColors } from "../multiplayer-colors.ts";

/**
 * The accent tones mark control and requests for it, the red ones the button that stops the
 * session. `accent` is used on a plain badge as well as on buttons, so its hover rule is written
 * for buttons only.
 */
const { accent, accentA15, accentA50, red, redA25, redA50 } = multiplayerColors;
/**
 * The same border separates the header from what is below it and the bottom buttons from what is
 * above.
 */
const line = `1px solid ${themeColors.uiColorA25}`;

/** The look of the widget's two menus, in the colours of its terminal. */
export const useMenuStyles = defineStyles<void, "hint">()((_theme, _parameters, classes) => ({
  menu: {
    width: 400,
    maxWidth: "calc(100vw - 16px)",
    marginTop: 8,
    padding: 0,
    background: `linear-gradient(${themeColors.uiColorA10} 0 0), ${themeColors.backgroundColor}`,
    boxShadow: `0 0 0 1px ${themeColors.uiColorA35}, 0 5px 20px rgb(0 0 0 / 20%)`,
    color: themeColors.foregroundColor,
    fontSize: 14,
    outline: "none",
  },
  header: { display: "flex", alignItems: "center", gap: 8, padding: 10, borderBottom: line },
  title: { flex: 1, fontWeight: 500 },
  note: {
    margin: 0,
    padding: "24px 10px",
    color: themeColors.uiColor,
    lineHeight: "21px",
    textAlign: "center",
  },
  label: { padding: "10px 10px 4px", color: themeColors.uiColor, fontSize: 12 },
  list: { margin: 0, padding: "0 5px 5px", listStyle: "none" },
  row: {
    display: "flex",
    alignItems: "center",
    gap: 6,
    height: 35,
    padding: "0 5px",
    borderRadius: 8,
    "&:hover": { background: themeColors.uiColorA15 },
    [`&:hover .${classes.hint}, .${classes.hint}:focus-visible`]: { opacity: 1 },
  },
  asking: { color: accent },
  avatar: { position: "relative", display: "flex", marginRight: 4 },
  crown: { position: "absolute", top: -3, right: -4, width: 11, height: 11, color: "var(--yellow, #eca855)" },
  name: { flex: 1, minWidth: 0, ...ellipsis },
  badge: {
    display: "flex",
    flexShrink: 0,
    alignItems: "center",
    gap: 5,
    height: 24,
    padding: "0 7px",
    borderRadius: 7,
    background: themeColors.uiColorA20,
    fontSize: 12,
  },
  hint: { opacity: 0, transition: "opacity 0.2s" },
  buttons: { display: "flex", gap: 10, padding: 10, borderTop: line, "& > *": { flex: 1 } },
  button: {
    gap: 6,
    height: 26,
    padding: "0 10px",
    borderRadius: 7,
    background: themeColors.uiColorA20,
    color: themeColors.foregroundColor,
    font: "inherit",
    whiteSpace: "nowrap",
    "&:hover": { background: themeColors.uiColorA35 },
    "&:focus-visible": focusRing,
  },
  bold: { fontWeight: 700 },
  accent: { background: accentA15, color: accent, "button&:hover": { background: accentA50 } },
  red: { background: redA25, color: red, "&:hover": { background: redA50 } },
}));
