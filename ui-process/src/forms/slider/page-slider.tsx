import { Fragment, type ReactNode, Suspense } from "react";
import { defineStyles, RelativeSlider } from "../../kit/index.ts";
import { PageSliderProvider } from "./page-context.ts";
import type { PageSliderFormController } from "./use-page-slider-form-controller.ts";

interface PageSliderProps {
  controller: Pick<
    PageSliderFormController,
    "sliderPage" | "rootFormId" | "isSliderOpened" | "setIsSliderAnimationInProgress" | "resetSlider"
  >;
  inTerminal?: boolean;
  onClosed?: () => void;
  /** The panel of the controller's `formType`. It mounts anew for every record. */
  children: ReactNode;
}

const useStyles = defineStyles()({ panel: { boxShadow: "-1px 0 var(--border-light)" } });

/** The panel at the right of a page, moved by its controller. */
export function PageSlider({ controller, inTerminal, onClosed, children }: PageSliderProps) {
  const { classes } = useStyles();
  const { setIsSliderAnimationInProgress: setAnimating } = controller;
  return (
    <RelativeSlider
      isOpened={controller.isSliderOpened}
      inTerminal={inTerminal}
      className={inTerminal ? undefined : classes.panel}
      onOpenAnimationStarted={() => setAnimating(true)}
      onOpenAnimationEnd={() => setAnimating(false)}
      onCloseAnimationStarted={() => setAnimating(true)}
      onCloseAnimationEnd={() => {
        setAnimating(false);
        controller.resetSlider();
        onClosed?.();
      }}
    >
      <PageSliderProvider value={controller.sliderPage}>
        <Suspense>
          <Fragment key={controller.rootFormId}>{children}</Fragment>
        </Suspense>
      </PageSliderProvider>
    </RelativeSlider>
  );
}
