import { memo, type ReactNode, type SVGProps, useId } from "react";

export type IconProps = SVGProps<SVGSVGElement>;

interface Frame extends IconProps {
  width: number;
  height: number;
}

/** A drawing function gets `id`, which makes the ids of gradients, masks and clip paths unique per instance. */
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

/** An icon from a path in the usual 24-unit square, whose empty outer two units are cropped. */
export function createPathIcon(name: string, path: string, size = 14): Icon {
  const frame = { width: size, height: size, viewBox: "2 2 20 20", overflow: "visible" };
  return createIcon(name, frame, <path d={path} fill="currentColor" />);
}
