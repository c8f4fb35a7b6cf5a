/*
 * Shows the welcome as three layers in one container: the intro, the account steps and the
 * enterprise steps. The outer component creates the sign-in form and the flow's state machine and
 * puts both in context; the inner one asks the machine through selectors which layer should be
 * faded in. The intro's button sends the event that moves the machine on. The flow ends through
 * onOk: with "login" from the form, with "sign-up" from the account steps, while the enterprise
 * steps receive onOk itself.
 */
import { loadOnFirstUse } from "../base/window/load-on-first-use.tsx";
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
  showEssoFlowSelector,
  showTransitionContainerSelector,
} from "./machine/welcome-selectors.ts";

type WelcomeFlowProps = TransitionScreenChildProps<"login" | "sign-up">;

const EnterprisePlanFlow = loadOnFirstUse(
  async () => (await import("../enterprise/enterprise-plan-flow.tsx")).EnterprisePlanFlow,
);

/**
 * Order matters: the `transition` shorthand in container resets the delay, so lingering has to
 * come after it, and box has to come after it to replace the gradient. With inset 0 and automatic
 * margins, box sits centred once the window exceeds 720 by 540.
 */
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
  box: {
    maxWidth: 720,
    maxHeight: 540,
    margin: "auto",
    borderRadius: "var(--corner-radius-large)",
    background: "var(--card-a)",
    color: "var(--text-primary)",
    "@media (max-width: 720px)": { borderRadius: 0 },
  },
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
  const showAuthorizationFlow = useWelcomeFlowSelector(showAuthorizationFlowSelector);
  const showEssoFlow = useWelcomeFlowSelector(showEssoFlowSelector);
  // Once either flow shows, the intro is inert, so its focused button takes no more keys or clicks
  // while it fades out.
  const isPastIntro = showAuthorizationFlow || showEssoFlow;
  const funnelId = useWelcomeFlowSelector(({ context }) => context.funnelId);
  // Puts 500ms before the 300ms fade, so a lingering container whose opacity drops to 0 is gone
  // after 800ms.
  const isLingering = useWelcomeFlowSelector(showTransitionContainerSelector);
  return (
    <div
      ref={containerRef}
      tabIndex={-1}
      className={cx(
        classes.container,
        showEssoFlow ? classes.box : "vellmar-dark-theme",
        !isPastIntro && classes.intro,
        isLingering && classes.lingering,
        !opacity && classes.hidden,
      )}
      onTransitionEnd={onTransitionEndContainer}
    >
      <FullSizeFade in={!isPastIntro} inert={isPastIntro}>
        <IntroScreen onClick={() => send({ type: "GO_TO_AUTHORIZATION_FLOW" })} />
      </FullSizeFade>
      <FullSizeFade in={showAuthorizationFlow} enter={200} exit={200}>
        {showAuthorizationFlow && <AuthorizationFlow onComplete={() => onOk("sign-up")} />}
      </FullSizeFade>
      <FullSizeFade in={showEssoFlow}>
        <EnterprisePlanFlow funnelID={funnelId} onOk={onOk} />
      </FullSizeFade>
    </div>
  );
}
