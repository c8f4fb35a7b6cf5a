/*
 * While the state says the interface is blocked, lays a fixed layer over the window against the
 * pointer and swallows key presses.
 */
import { useEffect } from "react";
import { useSelector } from "react-redux";
import type { RootState } from "#shared/state/root-reducer.ts";
import { shouldSyncBlockUi } from "#shared/state/sync.ts";
import { defineStyles } from "../define-styles.ts";

const isUiBlockedSelector = (state: RootState): boolean => {
  // Blocks are counted, so the cover stays until the last one is released. `forceUnblockUi`
  // outranks both the count and the synchronisation.
  const { blockUiReferenceCount, forceUnblockUi } = state.navigation;
  return !forceUnblockUi && (blockUiReferenceCount > 0 || shouldSyncBlockUi(state));
};

const useStyles = defineStyles()({
  cover: { position: "fixed", inset: 0, zIndex: 3000, cursor: "progress" },
});

/** Blocks all input while something runs that the user must not interfere with. */
export function BlockingCover() {
  // A component of its own, so that the key listener lives exactly as long as the cover.
  return useSelector(isUiBlockedSelector) ? <Cover /> : null;
}

function Cover() {
  useEffect(() => {
    const swallow = (event: KeyboardEvent) => {
      event.preventDefault();
      event.stopImmediatePropagation();
    };
    // Capturing on the window comes before any handler deeper in the page. Removal needs the same
    // function and capture flag.
    window.addEventListener("keydown", swallow, { capture: true });
    return () => window.removeEventListener("keydown", swallow, { capture: true });
  }, []);
  return <div className={useStyles().classes.cover} />;
}
