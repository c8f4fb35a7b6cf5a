import { useMemo, useRef } from "react";
import type { KeychainSliderController } from "./keychain-entities.ts";

/** Asks the user whether a panel may be left, if there is anything to ask. */
export type LeaveGuard = () => Promise<boolean>;

/** A panel that edits no record has no autosave to keep its work, so it can set a guard against a stray click. */
export function useGuardedSlider(controller: KeychainSliderController) {
  const { onOpenSlider, onCloseSlider, entitiesLayoutRef } = controller;
  const guardRef = useRef<LeaveGuard>(null);
  const guarded = useMemo(() => {
    async function ifAllowed(leave: () => Promise<boolean>): Promise<boolean> {
      if (!guardRef.current || (await guardRef.current())) return leave();
      entitiesLayoutRef.current?.resetSelection();
      return false;
    }
    return {
      onOpenSlider: (request) => ifAllowed(() => onOpenSlider(request)),
      onCloseSlider: () => ifAllowed(onCloseSlider),
    } satisfies Partial<KeychainSliderController>;
  }, [onOpenSlider, onCloseSlider, entitiesLayoutRef]);
  return { slider: { ...controller, ...guarded }, guardRef };
}
