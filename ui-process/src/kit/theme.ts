/*
 * Builds the tables of colours and fonts and, from them, the theme that restyles the component
 * library. The colour table stays inside this module and gets out only through the fonts and the
 * theme. The constants are evaluated from top to bottom while the module loads, so colours must
 * come before fonts and both before the theme. Colours given as CSS variables follow a change of
 * the variable without a new theme, whereas the literal ones are fixed. With a spacing unit of 1,
 * `theme.spacing(8)` is 8 pixels and not the library's usual 64.
 */
import { createTheme } from "@mui/material/styles";

/**
 * Opacity runs from 0 to 1, and the keys of the table give it in percent: `a54` is `black(0.54)`,
 * which yields `rgba(0, 0, 0, 0.54)`.
 */
const black = (opacity: number) => `rgba(0, 0, 0, ${opacity})`;
/**
 * The counterpart for light shades. The two sets of keys are not the same: white has an `a80`,
 * black does not.
 */
const white = (opacity: number) => `rgba(255, 255, 255, ${opacity})`;

/** The palette by role, for styles that are built in code. */
const colors = {
  black: {
    a100: black(1),
    a87: black(0.87),
    a70: black(0.7),
    a54: black(0.54),
    a38: black(0.38),
    a30: black(0.3),
    a26: black(0.26),
    a12: black(0.12),
  },
  white: {
    a100: white(1),
    a87: white(0.87),
    a80: white(0.8),
    a70: white(0.7),
    a54: white(0.54),
    a38: white(0.38),
    a30: white(0.3),
    a26: white(0.26),
    a12: white(0.12),
  },
  primary: {
    darker: "var(--dark-grey-1)",
    dark: "var(--dark-grey-2)",
    darklight: "var(--dark-grey-6)",
    medium: "var(--dark-grey-3)",
    light: "var(--dark-grey-4)",
    lighter: "var(--dark-grey-5)",
    was: "var(--light-grey-4)",
  },
  secondary: {
    darker: "var(--light-grey-2)",
    dark: "var(--light-grey-3)",
    medium: "var(--light-grey-4)",
    light: "var(--light-grey-5)",
    lighter: "var(--light-grey-6)",
    lightest: "var(--light-grey-7)",
    mobile: "var(--light-grey-1)",
  },
  info: { dark: "var(--blue-dark)", medium: "var(--blue)", light: "#42A1F5" },
  error: { dark: "var(--red-dark)", medium: "var(--red)", light: "var(--red-light)" },
  success: { dark: "var(--green)", medium: "#00CC74", light: "#49E287" },
  navy: "var(--dark-blue-solid)",
  transparent: "transparent",
  alpha: {
    primary: { dark: "rgba(29, 32, 51, 0.54)", lighter: "rgba(62, 66, 87, 0.25)" },
    secondary: { darker: "rgba(143, 161, 168, 0.25)" },
    error: { dark: { a25: "rgba(242, 78, 80, 0.25)" } },
    success: {
      dark: { a25: "rgba(33, 181, 104, 0.25)" },
      medium: { a50: "rgba(0, 204, 116, 0.5)" },
      light: { a50: "rgba(73, 226, 135, 0.5)" },
    },
    info: { dark: { a25: "rgba(24, 108, 181, 0.25)" } },
  },
};

/**
 * Lies between the usual 400 and 500. A variable font can draw it exactly; with fixed faces the
 * browser looks for a heavier one up to 500 first and then for a lighter one. The body variants of
 * `Typography` write the same number out themselves, so a change here does not reach them.
 */
const regular = 450;
const bold = 700;

/**
 * Size and line height are both given in pixels, but only the line height gets its unit here: a
 * bare 18 would mean eighteen times the font size, whereas a bare font size is read as pixels.
 * `font(14, regular, 18, color)` thus gives 14 pixel text on 18 pixel lines. The result is a plain
 * style object to be spread, and what follows the spread wins: the error text below a field
 * spreads `r12p` and then replaces its colour. `r9u` is built without this function and has no
 * colour, so it takes that of its surroundings.
 */
const font = (size: number, weight: number, lineHeight: number, color: string) => ({
  fontSize: size,
  fontWeight: weight,
  lineHeight: `${lineHeight}px`,
  color,
});

/** Named by weight (b, r), size in pixels and colour: w white, p primary, s secondary; u is upper case. */
const fonts = {
  b22w: font(22, bold, 28, colors.white.a100),
  r18w: font(18, regular, 23, colors.white.a100),
  r17w: font(17, regular, 22, colors.secondary.darker),
  b16p: font(16, bold, 20, "var(--main-color)"),
  r14p: font(14, regular, 18, "var(--main-color)"),
  r14s: font(14, regular, 18, colors.secondary.darker),
  b14p: font(14, bold, 18, "var(--main-color)"),
  r12p: font(12, regular, 15, "var(--main-color)"),
  r12w: font(12, regular, 15, colors.white.a100),
  r12s: font(12, regular, 15, colors.secondary.darker),
  b12p: font(12, bold, 15, "var(--main-color)"),
  b12wu: { ...font(12, bold, 23, colors.white.a100), letterSpacing: 1, textTransform: "uppercase" as const },
  b11w: font(11, bold, 14, colors.white.a100),
  r10s: font(10, regular, 13, colors.secondary.darker),
  r9u: {
    fontSize: 9,
    fontWeight: bold,
    lineHeight: "23px",
    letterSpacing: 1.13,
    textTransform: "uppercase" as const,
  },
  r8w: font(8, bold, 10, colors.white.a100),
};

/**
 * The browser goes through the families for each character, so a glyph that the first one lacks is
 * taken from the next that has it. The theme below receives only the family; `fonts` is exported
 * for styles that spread an entry themselves.
 */
export const typography = { fontFamily: "CircularXX, 'Middle Dot', sans-serif", fonts };

/**
 * Strips the popover's paper of its background, shadow and rounded corners, so what is shown in a
 * popover has to bring its own surface.
 */
const flat = { background: "none", boxShadow: "none", borderRadius: 0 };
/**
 * Spread twice into the switch, because the library sets a separate hover colour for the checked
 * state, and its more specific rule would survive a single override on the unchecked one.
 */
const noHover = { "&:hover": { backgroundColor: "transparent" } };

/** The component library in our colours. Layout code counts on the spacing unit of one pixel. */
export const theme = createTheme({
  spacing: 1,
  typography: { fontFamily: typography.fontFamily },
  components: {
    MuiTab: { styleOverrides: { root: { "@media (min-width: 600px)": { minWidth: "auto" } } } },
    MuiPaper: { styleOverrides: { root: { color: "inherit", backgroundImage: "none" } } },
    MuiSwitch: {
      styleOverrides: {
        switchBase: {
          "&.MuiSwitch-colorSecondary": {
            ...noHover,
            "& + .MuiSwitch-track": { backgroundColor: "var(--light-grey-4)", opacity: 1 },
            "&.Mui-checked": {
              ...noHover,
              color: "var(--button-accent)",
              "& + .MuiSwitch-track": { backgroundColor: "var(--button-accent)" },
            },
          },
        },
      },
    },
    MuiInput: {
      styleOverrides: {
        root: {
          ...fonts.r14p,
          "&.Mui-disabled": { color: colors.secondary.dark },
          "&::before": { borderBottomColor: colors.secondary.dark },
          "&.Mui-disabled::before": { borderBottomColor: colors.secondary.dark },
          "&:hover:not(.Mui-disabled, .Mui-error)::before": { borderBottomColor: colors.secondary.dark },
          "&::after": { borderBottomColor: "var(--border-accent)" },
          "&.Mui-error::before, &.Mui-error::after": { borderBottomColor: colors.error.medium },
        },
      },
    },
    MuiFormLabel: {
      styleOverrides: {
        root: {
          fontSize: 14,
          color: colors.secondary.dark,
          "&.Mui-disabled": { color: colors.secondary.dark },
          "&.Mui-focused": { color: "var(--button-accent)" },
          "&.Mui-error": { color: colors.error.medium },
        },
      },
    },
    MuiFormHelperText: {
      styleOverrides: { root: { "&.Mui-error": { ...fonts.r12p, color: colors.error.medium } } },
    },
    MuiLinearProgress: {
      styleOverrides: {
        root: {
          flexGrow: 1,
          borderRadius: "var(--corner-radius-small)",
          backgroundColor: colors.secondary.medium,
        },
        bar: { backgroundColor: "var(--button-accent)" },
      },
    },
    MuiIconButton: { styleOverrides: { root: { padding: 0 } } },
    MuiInputAdornment: { styleOverrides: { root: { color: "currentColor" } } },
    MuiAccordion: {
      styleOverrides: {
        root: { margin: 0, "&.Mui-expanded": { margin: 0 }, "&::before": { display: "none" } },
      },
    },
    MuiAccordionSummary: {
      styleOverrides: {
        root: {
          padding: 0,
          minHeight: 0,
          "&.Mui-expanded": { minHeight: 0 },
          "&.Mui-focusVisible": { backgroundColor: "transparent" },
        },
        content: { margin: 0, "&.Mui-expanded": { margin: 0 } },
      },
    },
    MuiPopover: { styleOverrides: { paper: flat } },
  },
});
