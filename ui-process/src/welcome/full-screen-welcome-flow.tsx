import { defineStyles } from "../kit/define-styles.ts";
import type { TransitionScreenChildProps } from "../kit/dialogs/transition-screen.tsx";
import { useUuid } from "../kit/hooks/small-hooks.ts";
import { FullSizeFade } from "../kit/layout/movements.tsx";
import { AuthFormContextProvider, useAuthorizationForm } from "../sign-in/form/use-authorization-form.ts";
import { AuthorizationFlow } from "./frame/authorization-flow.tsx";
import { IntroScreen } from "./intro/intro-screen.tsx";
import {
  useWelcomeFlowSelector,
  useWelcomeFlowSend,
  WelcomeFlowProvider,
} from "./machine/welcome-flow-provider.tsx";
import {
  showAuthorizationFlowSelector,
  showTransitionContainerSelector,
} from "./machine/welcome-selectors.ts";

type WelcomeFlowProps = TransitionScreenChildProps<"login" | "sign-up">;

const useStyles = defineStyles()({
  container: {
    position: "absolute",
    inset: 0,
    overflow: "hidden",
    outline: "none",
    background: "var(--welcome-flow-background-gradient)",
    transition: "opacity 300ms",
  },
  intro: { background: "var(--blue-gradient-fill)" },
  lingering: { transitionDelay: "500ms" },
  hidden: { opacity: 0 },
});

/** What a newcomer sees first: it ends with an account, made or logged in to. */
export function FullScreenWelcomeFlow(props: WelcomeFlowProps) {
  const form = useAuthorizationForm({
    from: "WelcomeScreen",
    defaultAuthorizationType: "signup-welcome",
    onLoggedIn: () => props.onOk("login"),
  });
  return (
    <AuthFormContextProvider value={form}>
      <WelcomeFlowProvider funnelId={useUuid()}>
        <WelcomeFlowContainer {...props} />
      </WelcomeFlowProvider>
    </AuthFormContextProvider>
  );
}

function WelcomeFlowContainer({ onOk, opacity, containerRef, onTransitionEndContainer }: WelcomeFlowProps) {
  const { classes, cx } = useStyles();
  const send = useWelcomeFlowSend();
  const isPastIntro = useWelcomeFlowSelector(showAuthorizationFlowSelector);
  const isLingering = useWelcomeFlowSelector(showTransitionContainerSelector);
  return (
    <div
      ref={containerRef}
      tabIndex={-1}
      className={cx(
        "vellmar-dark-theme",
        classes.container,
        !isPastIntro && classes.intro,
        isLingering && classes.lingering,
        !opacity && classes.hidden,
      )}
      onTransitionEnd={onTransitionEndContainer}
    >
      <FullSizeFade in={!isPastIntro} inert={isPastIntro}>
        <IntroScreen onClick={() => send({ type: "GO_TO_AUTHORIZATION_FLOW" })} />
      </FullSizeFade>
      <FullSizeFade in={isPastIntro} enter={200} exit={200}>
        <AuthorizationFlow onComplete={() => onOk("sign-up")} />
      </FullSizeFade>
    </div>
  );
}
