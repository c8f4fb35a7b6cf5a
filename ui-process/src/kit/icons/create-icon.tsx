import { memo, type ReactNode, type SVGProps, useId } from "react";

export type IconProps = SVGProps<SVGSVGElement>;

interface Frame extends IconProps {
  width: number;
  height: number;
}

/** `draw` gets a function that keeps the names of gradients, masks and clip paths apart between instances. */
type Drawing = ReactNode | ((id: (localName: string) => string) => ReactNode);

/**
 * Makes an icon from its drawing. A caller can override the frame's attributes, colours it by the text colour
 * around it, and names it with `aria-label`; without a name it is decoration.
 */
export function createIcon(name: string, frame: Frame, drawing: Drawing) {
  const attributes = { viewBox: `0 0 ${frame.width} ${frame.height}`, fill: "none", ...frame };
  const Icon = memo((props: IconProps) => {
    const prefix = useId();
    return (
      // biome-ignore lint/a11y/noSvgWithoutTitle: a title would show as a tooltip; callers name icons by label
      <svg {...attributes} aria-hidden={props["aria-label"] ? undefined : true} {...props}>
        {typeof drawing === "function" ? drawing((localName) => `${prefix}-${localName}`) : drawing}
      </svg>
    );
  });
  Icon.displayName = name;
  return Icon;
}

export type Icon = ReturnType<typeof createIcon>;

/** An icon from a path in the usual square of 24, whose outer two units stay empty and are cut off here. */
export function createPathIcon(name: string, path: string, size = 14): Icon {
  const frame = { width: size, height: size, viewBox: "2 2 20 20", overflow: "visible" };
  return createIcon(name, frame, <path d={path} fill="currentColor" />);
}
