import Fade from "@mui/material/Fade";
import { type MouseEvent, useEffect, useRef, useState } from "react";
import { defineStyles, useAnchorPoint } from "../kit/index.ts";
import { PositionedLayer } from "../kit/popups/positioned-layer.tsx";

const REST_MS = 500;
const FADE_MS = 200;

interface FullText {
  name: HTMLElement;
  text: string;
}

const useStyles = defineStyles()({
  popover: {
    // The text lies exactly over the name that it completes.
    marginLeft: -10,
    padding: "5px 10px",
    borderRadius: "var(--corner-radius-small-medium)",
    background: "var(--card-c)",
    boxShadow: "0 0 0 1px var(--border-light), 0 2px 10px rgb(0 0 0 / 15%)",
    color: "var(--text-primary)",
    fontSize: 14,
    lineHeight: "21px",
    whiteSpace: "nowrap",
  },
});

/** Shows the full text of a name that is cut off, once the pointer has rested on it. */
export function useFullTextPopover() {
  const [shown, setShown] = useState<FullText>();
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const cancel = () => clearTimeout(timer.current);
  useEffect(() => cancel, []);

  const hide = () => {
    cancel();
    setShown(undefined);
  };
  const nameProps = (text: string) => ({
    onMouseEnter({ currentTarget: name }: MouseEvent<HTMLElement>) {
      hide();
      if (name.scrollWidth > name.clientWidth) timer.current = setTimeout(setShown, REST_MS, { name, text });
    },
    onMouseLeave: cancel,
  });
  return { nameProps, hide, popover: shown && <FullTextPopover {...shown} onLeave={hide} /> };
}

function FullTextPopover({ name, text, onLeave }: FullText & { onLeave(): void }) {
  const { classes } = useStyles();
  const anchor = useAnchorPoint({ anchorEl: name, anchorOrigin: { vertical: "center", horizontal: "left" } });
  return (
    anchor && (
      <PositionedLayer anchor={anchor} position={{ placement: "right", windowMargin: 8 }}>
        <Fade in timeout={FADE_MS}>
          <div role="tooltip" className={classes.popover} onMouseLeave={onLeave}>
            {text}
          </div>
        </Fade>
      </PositionedLayer>
    )
  );
}
