import { Button, type ButtonProps } from "./button.tsx";

export interface IconButtonProps extends Omit<ButtonProps, "iconOnly" | "leftIcon" | "rightIcon"> {
  /** What the button does, since no text says so. */
  "aria-label": string;
}

export function IconButton(props: IconButtonProps) {
  return <Button variant="ghost" {...props} iconOnly />;
}

/** A button in the row of filters above a list. */
export function ToolbarButton(props: ButtonProps) {
  return <Button size="medium" {...props} />;
}
