import { DownArrowIcon } from "../../kit/index.ts";

/** Turns over while what it belongs to is open. */
export function Chevron({ isOpen }: { isOpen: boolean }) {
  const style = { flexShrink: 0, rotate: isOpen ? "180deg" : "0deg", transition: "rotate 0.2s" };
  return <DownArrowIcon width={10} height={10} style={style} />;
}
