import {
  type ComponentProps,
  createContext,
  type ReactNode,
  type RefObject,
  useContext,
  useEffect,
  useState,
} from "react";
import { createPortal } from "react-dom";
import { defineStyles, RightSlider, sliderAnimationDuration } from "../../kit/index.ts";
import { getFocusedPopup } from "../../kit/popups/focused-popup.ts";

const StageContext = createContext<HTMLElement | null>(null);

const useStyles = defineStyles()({
  stage: { position: "relative", display: "flex", flexDirection: "column", height: "100%", minHeight: 0 },
});

/** The area that the sliders of the form inside it cover. */
export function FormStage({ children }: { children: ReactNode }) {
  const [stage, setStage] = useState<HTMLElement | null>(null);
  return (
    <div ref={setStage} className={useStyles().classes.stage}>
      <StageContext value={stage}>{children}</StageContext>
    </div>
  );
}

interface FormSliderProps extends Pick<ComponentProps<typeof RightSlider>, "variant"> {
  open: boolean;
  onClose: () => void;
  /** Mounted anew for each opening. */
  children: ReactNode;
}

/** An editor or picker that slides over the whole form, however deep in it the field that opens it lies. */
export function FormSlider({ open, onClose, variant, children }: FormSliderProps) {
  const stage = useContext(StageContext);
  const [opening, setOpening] = useState({ isOpen: false, count: 0, opener: null as Element | null });
  if (open && !opening.isOpen) {
    setOpening({ isOpen: true, count: opening.count + 1, opener: document.activeElement });
  } else if (!open && opening.isOpen) setOpening({ ...opening, isOpen: false });

  // Without this, the keyboard would start again from the top of the page.
  useEffect(() => {
    const { opener } = opening;
    if (open || !(opener instanceof HTMLElement)) return;
    // In the next frame, because a press that has picked a row gives that row the focus after it has been handled.
    const frame = requestAnimationFrame(() => {
      if (document.activeElement?.matches("body, [data-right-slider] *"))
        opener.focus({ preventScroll: true });
    });
    return () => cancelAnimationFrame(frame);
  }, [open]);

  if (opening.count === 0) return null;
  const slider = (
    <RightSlider open={open} onClose={onClose} variant={variant}>
      <FormStage key={opening.count}>{children}</FormStage>
    </RightSlider>
  );
  return stage ? createPortal(slider, stage) : slider;
}

/** Focuses a field once its form has slid in. Done earlier, it would scroll the form into place with a jump. */
export function useFocusAfterSlide(field: RefObject<HTMLElement | null>, isWanted = true): void {
  useEffect(() => {
    if (!isWanted) return;
    const timer = setTimeout(() => {
      const hasChosenField = document.activeElement?.matches("input:not([readonly]), textarea");
      // A question that has opened over the form meanwhile keeps the keyboard; a menu may just be fading out.
      const popup = getFocusedPopup();
      const isBelowDialog = popup?.matches("[role=dialog]") && !popup.contains(field.current);
      if (!hasChosenField && !isBelowDialog) field.current?.focus({ preventScroll: true });
    }, sliderAnimationDuration);
    return () => clearTimeout(timer);
  }, []);
}
