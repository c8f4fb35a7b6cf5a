import {
  type ComponentProps,
  createContext,
  type ReactNode,
  type RefObject,
  useCallback,
  useContext,
  useEffect,
  useState,
} from "react";
import { createPortal } from "react-dom";
import { defineStyles, RightSlider, sliderAnimationDuration } from "../../kit/index.ts";
import { getFocusedPopup } from "../../kit/popups/focused-popup.ts";

interface Stage {
  element: HTMLElement;
  /** The control that had the focus last, which a list may have given up already. */
  lastFocused?: HTMLElement;
}

const StageContext = createContext<Stage | null>(null);

const useStyles = defineStyles()({
  stage: { position: "relative", display: "flex", flexDirection: "column", height: "100%", minHeight: 0 },
});

/** The area that the sliders of the form inside it cover. */
export function FormStage({ children }: { children: ReactNode }) {
  const [stage, setStage] = useState<Stage | null>(null);
  const takeElement = useCallback((element: HTMLElement | null) => setStage(element && { element }), []);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only remembers where the focus was
    <div
      ref={takeElement}
      className={useStyles().classes.stage}
      onFocus={({ currentTarget, target }) => {
        // Menus belong to the form, but lie elsewhere on the page.
        if (stage && currentTarget.contains(target)) stage.lastFocused = target;
      }}
    >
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
  const [opening, setOpening] = useState({ isOpen: false, count: 0, returnFocus: () => {} });
  if (open && !opening.isOpen) {
    setOpening({ isOpen: true, count: opening.count + 1, returnFocus: rememberFocus(stage) });
  } else if (!open && opening.isOpen) setOpening({ ...opening, isOpen: false });

  // Without this, the keyboard would start again from the top of the page.
  useEffect(() => {
    if (open) return;
    // In the next frame, because a press that has picked a row gives that row the focus after it has been handled.
    const frame = requestAnimationFrame(() => {
      if (document.activeElement?.matches("body, [data-right-slider] *")) opening.returnFocus();
    });
    return () => cancelAnimationFrame(frame);
  }, [open]);

  if (opening.count === 0) return null;
  const slider = (
    <RightSlider open={open} onClose={onClose} variant={variant}>
      <FormStage key={opening.count}>{children}</FormStage>
    </RightSlider>
  );
  return stage ? createPortal(slider, stage.element) : slider;
}

/** The fields of a form, apart from those in the sliders over it. */
function fieldsOf(stage: Stage | null): HTMLElement[] {
  const fields = stage?.element.querySelectorAll<HTMLElement>("input, textarea") ?? [];
  const slider = stage?.element.closest("[data-right-slider]");
  return [...fields].filter(
    (field) =>
      field.matches(":enabled:not([tabindex='-1'], [inert] *)") &&
      field.closest("[data-right-slider]") === slider,
  );
}

/** Gives a function that returns the focus to where it is now, or to the field that has taken the place of that control. */
function rememberFocus(stage: Stage | null): () => void {
  const { activeElement } = document;
  const isInForm = !stage || stage.element.contains(activeElement);
  const opener = isInForm ? (activeElement as HTMLElement) : stage.lastFocused;
  const isBeforeOpener = (field: HTMLElement) =>
    opener && field.compareDocumentPosition(opener) & Node.DOCUMENT_POSITION_FOLLOWING;
  const before = fieldsOf(stage).filter(isBeforeOpener);
  return () => {
    opener?.focus({ preventScroll: true });
    if (document.activeElement === opener) return;
    const fields = fieldsOf(stage);
    const lastBefore = before.findLast((field) => fields.includes(field));
    fields[lastBefore ? fields.indexOf(lastBefore) + 1 : 0]?.focus({ preventScroll: true });
  };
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
