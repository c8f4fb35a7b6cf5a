import { assign, setup } from "xstate";

export type SplitLayout = "horizontal" | "vertical";

interface Point {
  x: number;
  y: number;
}

export interface SplitPanesInput {
  layout: SplitLayout;
  /** Each pane's share of the room; they add up to 1. */
  sizes: readonly number[];
  /** In pixels. */
  preferredMinSize: number;
}

interface SplitPanesContext extends Omit<SplitPanesInput, "sizes"> {
  lastKnownSizes: readonly number[];
  /** The sizes that a drag has changed so far, by pane. */
  patches: Partial<Record<number, number>>;
  /** Where the drag began, and the pixels that the panes share. */
  drag: { origin: Point; length: number } | undefined;
}

type SplitPanesEvent =
  | ({ type: "INVALIDATE_LAYOUT" } & SplitPanesInput)
  | { type: "POINTER_DOWN"; coordinates: Point; length: number }
  | { type: "POINTER_MOVE"; gutterIndex: number; coordinates: Point }
  | { type: "POINTER_UP" }
  | { type: "POINTER_CANCEL" };

export const getShownSizes = ({ lastKnownSizes, patches }: SplitPanesContext): number[] =>
  lastKnownSizes.map((size, index) => patches[index] ?? size);

/** Only the two panes beside the gutter change, and their sum stays. */
function moveGutter(
  { layout, lastKnownSizes, preferredMinSize, drag }: SplitPanesContext,
  index: number,
  to: Point,
) {
  const [before, after] = lastKnownSizes.slice(index, index + 2);
  if (!drag || before === undefined || after === undefined) return {};
  const axis = layout === "horizontal" ? "x" : "y";
  const least = preferredMinSize / drag.length;
  // A pane that is below the minimum already does not shrink further, and does not jump to it either.
  const shift = Math.min(
    Math.max((to[axis] - drag.origin[axis]) / drag.length, Math.min(0, least - before)),
    Math.max(0, after - least),
  );
  return shift === 0 ? {} : { [index]: before + shift, [index + 1]: after - shift };
}

const takeLayout = ({ layout, sizes, preferredMinSize }: SplitPanesInput): SplitPanesContext => ({
  layout,
  preferredMinSize,
  lastKnownSizes: sizes,
  patches: {},
  drag: undefined,
});

/** The drag of a gutter. Its owner provides `onResize`, which gets the sizes once, when the pointer is released. */
export const splitPanesMachine = setup({
  types: {} as { context: SplitPanesContext; events: SplitPanesEvent; input: SplitPanesInput },
  actions: { onResize: (_, _parameters: { sizes: readonly number[] }) => {} },
}).createMachine({
  context: ({ input }) => takeLayout(input),
  initial: "idle",
  // Panes that come or go during a drag end it: its gutter may lie between other panes now.
  on: { INVALIDATE_LAYOUT: { target: ".idle", actions: assign(({ event }) => takeLayout(event)) } },
  states: {
    idle: {
      on: {
        POINTER_DOWN: {
          target: "resizing",
          actions: assign({ drag: ({ event }) => ({ origin: event.coordinates, length: event.length }) }),
        },
      },
    },
    resizing: {
      on: {
        POINTER_MOVE: {
          actions: assign({
            patches: ({ context, event }) => moveGutter(context, event.gutterIndex, event.coordinates),
          }),
        },
        POINTER_UP: [
          { guard: ({ context }) => Object.keys(context.patches).length === 0, target: "idle" },
          {
            target: "idle",
            actions: [
              assign({ lastKnownSizes: ({ context }) => getShownSizes(context), patches: {} }),
              { type: "onResize", params: ({ context }) => ({ sizes: context.lastKnownSizes }) },
            ],
          },
        ],
        POINTER_CANCEL: { target: "idle", actions: assign({ patches: {} }) },
      },
    },
  },
});
