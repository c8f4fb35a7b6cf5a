import { useEffect, useState } from "react";
import { useSelector } from "react-redux";
import { getEnvironment } from "#shared/environment/environment.ts";
import { getFormattedKeys } from "#shared/shortcuts/keys.ts";
import { shortcutsSchemeSelector } from "#shared/state/shortcuts.ts";
import type { ColorSchemeRecord } from "#shared/terminal/built-in-color-schemes.ts";
import { DisposableStore } from "../base/events/disposable-store.ts";
import { Tooltip } from "../kit/popups/tooltip.tsx";
import type { TerminalApi } from "./terminal-api.ts";

interface Point {
  x: number;
  y: number;
}

/** Where a link is hovered, and whether the pointer keeps the look that it has beside links. */
export function useLinkHoverState(terminalApi: TerminalApi) {
  const [tooltipPosition, setTooltipPosition] = useState<Point>();
  const [isDefaultCursor, setDefaultCursor] = useState(false);

  useEffect(() => {
    const isMac = getEnvironment().platform === "mac";
    let isHovered = false;
    let last: boolean | undefined;
    const setIfChanged = (isDefault: boolean) => {
      // React keeps every call that changes nothing until the component renders again, and each key would add one.
      if (isDefault !== last) setDefaultCursor(isDefault);
      last = isDefault;
    };
    const listeners = new DisposableStore()
      .add(
        terminalApi.onHoverLink.subscribe((event) => {
          isHovered = event !== undefined;
          setTooltipPosition(event && { x: event.clientX, y: event.clientY });
          if (event) setIfChanged(true);
        }),
      )
      .add(
        terminalApi.onKeyboardEvent.subscribe(({ metaKey, ctrlKey }) =>
          setIfChanged(!(isHovered && (isMac ? metaKey : ctrlKey))),
        ),
      );
    return () => listeners.dispose();
  }, [terminalApi]);

  return { tooltipPosition, isDefaultCursor };
}

interface LinkOpenHintProps {
  position: Point | undefined;
  colorScheme: ColorSchemeRecord;
  /** Milliseconds. */
  delay?: number;
}

/** Says how a link is opened, once the pointer has rested on it. */
export function LinkOpenHint({ position, colorScheme, delay = 500 }: LinkOpenHintProps) {
  const [shownAt, setShownAt] = useState<Point>();
  useEffect(() => {
    setShownAt(undefined);
    if (!position) return;
    const timer = setTimeout(() => setShownAt(position), delay);
    return () => clearTimeout(timer);
  }, [position, delay]);
  if (!shownAt) return null;
  const { x, y } = shownAt;
  return (
    <Tooltip
      open
      disableInteractive
      placement="top"
      title={<LinkOpenHintContent />}
      colorScheme={colorScheme}
    >
      <span style={{ position: "fixed", left: x, top: y, width: 0, height: 0 }} />
    </Tooltip>
  );
}

function LinkOpenHintContent() {
  const mod = useSelector(shortcutsSchemeSelector)?.mod ?? "ctrl";
  const keys = [...getFormattedKeys(mod), "Click"].join(" + ");
  return <>{`${keys} to open the link`}</>;
}
