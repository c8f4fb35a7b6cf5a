/** The focus indicator for elements whose own appearance changes too little when focused. */
export const focusRing = { outline: "2px solid var(--border-accent)", outlineOffset: 1 };

/** The same, drawn inside the element, for example for rows of a list that clips. */
export const innerFocusRing = { outline: "2px solid var(--border-accent)", outlineOffset: -2 };

/** For a whole list, until one of its entries shows where the keyboard is. */
export const wholeListFocusRing = {
  borderRadius: "var(--corner-radius-large)",
  outline: "1px solid var(--border-accent)",
  outlineOffset: -4,
};

/** Marks the chosen one of several rows or cards. */
export const chosenFrame = { boxShadow: "inset 0 0 0 2px var(--border-accent)" };

/** For content that scrolls, which the keyboard reaches when nothing in it takes the focus. */
export const scrollingArea = { overflowY: "auto", "&:focus-visible": innerFocusRing } as const;

/** For what floats above the rest of a window, such as a menu. */
export const floatingShadow = "0 0 0 1px var(--border-light), 0 5px 20px rgb(0 0 0 / 15%)";

/** Selects an element by the dark class on an ancestor. */
export const inDark = ".vellmar-dark-theme &";

/** Takes an element out of the area by which the window is dragged. */
export const noDrag = { WebkitAppRegion: "no-drag" } as object;

export const ellipsis = { overflow: "hidden", textOverflow: "ellipsis", whiteSpace: "nowrap" } as const;

/** For a field without a frame of its own, inside a row that looks like one. */
export const bareInput = {
  minWidth: 0,
  padding: 0,
  border: "none",
  outline: "none",
  background: "none",
  color: "inherit",
  fontFamily: "inherit",
} as const;
