/*
 * Draws text through the library's Typography but takes over its look: the library is told to
 * inherit, and the kit's own classes bring size, weight and colour. A variant is first reduced to
 * its base, whose class is then adjusted by the classes for weight, ellipsis and the like, listed
 * after it. Sizes, wrapping and display given as props travel as inline styles and so outrank the
 * classes.
 */
import LibraryTypography, { type TypographyProps as LibraryProps } from "@mui/material/Typography";
import { type CSSProperties, type Ref, useMemo } from "react";
import { defineStyles } from "../define-styles.ts";
import { typography } from "../theme.ts";

/** Variants that are another one with a single change. */
const variantInheritance = {
  mediumH2: "h2",
  mediumBody1: "body1",
  boldBody1: "body1",
  boldBody2: "body2",
} as const;

type BaseVariant = "h1" | "h2" | "h3" | "body1" | "body2" | "subtitle1" | "subtitle2";
/**
 * A key added to `variantInheritance` is accepted here at once, but it looks just like its base
 * until the class list in `Typography` gives it its change.
 */
export type TypographyVariant = BaseVariant | keyof typeof variantInheritance;

/**
 * Each key becomes both a value of the `color` prop and a class, so a new colour needs an entry
 * here and nothing more.
 */
const colors = {
  inherit: "inherit",
  initial: "initial",
  primary: "var(--text-primary)",
  main: "var(--text-primary)",
  secondary: "var(--text-secondary)",
  deprecatedSecondary: "var(--text-secondary)",
  error: "var(--text-error)",
  success: "var(--text-success)",
  info: "var(--text-info)",
  warning: "var(--text-warning)",
  accent: "var(--text-accent)",
};

export type TypographyColor = keyof typeof colors;

/**
 * The library's `variant` and `color` are left out because the kit's names differ from them and
 * could not be merged by extending.
 */
export interface TypographyProps extends Omit<LibraryProps, "variant" | "color" | "onTransitionEnd"> {
  variant?: TypographyVariant;
  color?: TypographyColor;
  bold?: boolean;
  bolder?: boolean;
  uppercase?: boolean;
  italic?: boolean;
  underline?: boolean;
  /** One line, cut with an ellipsis. */
  ellipsis?: boolean;
  /** Grows to fill its row. */
  flex?: boolean;
  unsetOverflow?: boolean;
  h3Margin?: boolean;
  /** Paints the words inside `<mark>` with a gradient. */
  highlighter?: boolean | "universal-gradient" | "keyloom-gradient";
  /**
   * A number means pixels. Zero counts as not given.
   */
  fontSize?: number | string;
  /**
   * A number is a multiple of the font size, not pixels: 1.5 on 14 pixel text makes lines of 21.
   * Zero counts as not given.
   */
  lineHeight?: number | string;
  wordBreak?: CSSProperties["wordBreak"] | "";
  whiteSpace?: CSSProperties["whiteSpace"] | "";
  display?: CSSProperties["display"];
  innerRef?: Ref<HTMLElement>;
  onTransitionEnd?: React.TransitionEventHandler<HTMLElement>;
}

/**
 * `base` inherits wrapping and overflow from the parent, which `ellipsis` has to override. The
 * highlighter lays a gradient behind the whole text and makes only the letters inside `mark`
 * transparent, so it shows through there and nowhere else.
 */
const useStyles = defineStyles()({
  base: {
    fontFamily: typography.fontFamily,
    letterSpacing: "normal",
    whiteSpace: "inherit",
    wordBreak: "inherit",
    textOverflow: "inherit",
    overflow: "inherit",
  },
  uppercase: { textTransform: "uppercase" },
  underline: { textDecoration: "underline" },
  italic: { fontStyle: "italic" },
  unsetOverflow: { overflow: "unset" },
  highlighter: {
    backgroundImage: "var(--basic-bright-gradient)",
    backgroundClip: "text",
    "& mark": { background: "transparent", color: "inherit", WebkitTextFillColor: "transparent" },
  },
  keyloomHighlighter: { backgroundImage: "var(--keyloom-gradient)" },
  flex: { flex: 1 },
  h1: { fontSize: 36, fontWeight: 900, lineHeight: 1.5 },
  h2: { fontSize: 24, fontWeight: 900, lineHeight: 1.5 },
  h3: { fontSize: 18, fontWeight: 700, lineHeight: 1.5 },
  body1: { fontSize: 14, fontWeight: 450, lineHeight: 1.5 },
  body2: { fontSize: 12, fontWeight: 450, lineHeight: 1.5 },
  subtitle1: { fontSize: 14, fontWeight: 700, lineHeight: 1.5 },
  subtitle2: { fontSize: 14, fontWeight: 500, lineHeight: 1.5 },
  h3Margin: { marginTop: 10, marginBottom: 10 },
  medium: { fontWeight: 500 },
  bold: { fontWeight: 700 },
  bolder: { fontWeight: 900 },
  ellipsis: { overflow: "hidden", textOverflow: "ellipsis", whiteSpace: "nowrap" },
  dense: { lineHeight: 1.3 },
});

/** The variants' own colours, which show when `color` names none of the kit's. */
const useVariantColors = defineStyles()({
  h1: { color: "var(--text-primary)" },
  h2: { color: "var(--text-primary)" },
  h3: { color: "var(--text-common)" },
  body1: { color: "var(--text-common)" },
  body2: {},
  subtitle1: {},
  subtitle2: {},
});

/**
 * Turns an entry such as `error` into `{ color: "var(--text-error)" }`. `Object.fromEntries`
 * forgets the key names, so the cast restores them for the lookup by `color`.
 */
const useColors = defineStyles()(
  Object.fromEntries(Object.entries(colors).map(([name, color]) => [name, { color }])) as Record<
    TypographyColor,
    { color: string }
  >,
);

/** Every label, title and paragraph of the program. */
export function Typography({
  variant = "body1",
  color = "inherit",
  bold,
  bolder,
  uppercase,
  italic,
  underline,
  ellipsis,
  flex,
  unsetOverflow,
  h3Margin,
  highlighter,
  fontSize = 0,
  lineHeight = 0,
  wordBreak = "",
  whiteSpace = "",
  display,
  innerRef,
  className,
  style,
  ...libraryProps
}: TypographyProps) {
  const { classes, cx } = useStyles();
  const { classes: variantColors } = useVariantColors();
  const { classes: colorClasses } = useColors();
  // `boldBody2` becomes `body2`, while `h3` stays as it is. The cast merely satisfies the type of
  // the index; at run time it can be any key of the table.
  const base = variant in variantInheritance ? variantInheritance[variant as "mediumH2"] : variant;

  // The defaults 0 and "" are falsy, so only values that were given get into the object and the
  // classes decide the rest.
  const inlineStyle = useMemo(() => {
    const own: CSSProperties = {};
    if (fontSize) own.fontSize = fontSize;
    if (lineHeight) own.lineHeight = lineHeight;
    if (wordBreak) own.wordBreak = wordBreak;
    if (whiteSpace) own.whiteSpace = whiteSpace;
    if (display) own.display = display;
    return own;
  }, [fontSize, lineHeight, wordBreak, whiteSpace, display]);

  // The caller's `style` wins over the inline values property by property. `libraryProps` is
  // spread before `variant` and `className`, so it can't replace those two, but after `component`,
  // which it can. For `mediumH2` the classes give 24 pixels at weight 900, then weight 500 and
  // line height 1.3; with `bold` added the weight ends at 700. Leaving `color` out means
  // `inherit`, which has a class of its own, so a variant's own colour is used only for a name
  // outside the table.
  return (
    <LibraryTypography
      component="div"
      ref={innerRef as Ref<HTMLDivElement>}
      style={style ? { ...inlineStyle, ...style } : inlineStyle}
      {...libraryProps}
      variant="inherit"
      className={cx(
        classes.base,
        uppercase && classes.uppercase,
        underline && classes.underline,
        italic && classes.italic,
        unsetOverflow && classes.unsetOverflow,
        highlighter && classes.highlighter,
        highlighter === "keyloom-gradient" && classes.keyloomHighlighter,
        flex && classes.flex,
        classes[base as BaseVariant],
        colorClasses[color] ?? variantColors[base as BaseVariant],
        h3Margin && base === "h3" && classes.h3Margin,
        (variant === "mediumH2" || variant === "mediumBody1") && classes.medium,
        bold && classes.bold,
        (bolder || variant === "boldBody1" || variant === "boldBody2") && classes.bolder,
        ellipsis && classes.ellipsis,
        variant === "mediumH2" && classes.dense,
        className,
      )}
    />
  );
}
