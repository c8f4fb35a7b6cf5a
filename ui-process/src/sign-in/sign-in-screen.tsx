/*
 * Puts the form for a repeated login over the whole window and fades it in and out. The dialog
 * state decides whether the transition screen is open, and that wrapper supplies its child with
 * refs, flags and transition handlers, which the card turns into class names. A login calls
 * closeDialog, and the state "closing" then makes isOpen false.
 */
import type { DialogProps } from "../base/dialogs/dialog.tsx";
import { defineStyles } from "../kit/define-styles.ts";
import { type TransitionScreenChildProps, TransitionScreenHOC } from "../kit/dialogs/transition-screen.tsx";
import { AuthorizationForm } from "./form/authorization-form.tsx";

/**
 * The screen and the card carry the transitions, while hidden and lowered are the far ends of
 * them: adding or removing those two classes is what starts the animation.
 */
const useStyles = defineStyles()({
  screen: {
    position: "absolute",
    inset: 0,
    display: "flex",
    padding: 20,
    overflowY: "auto",
    background: "var(--surface-base)",
    transition: "opacity 0.2s",
  },
  card: {
    width: 470,
    maxWidth: "100%",
    margin: "auto",
    borderRadius: "var(--corner-radius-large)",
    background: "var(--card-a)",
    boxShadow: "0 20px 60px rgb(0 0 0 / 12%)",
    transition: "opacity 0.2s, transform 0.2s",
  },
  hidden: { opacity: 0 },
  lowered: { transform: "translateY(20px)" },
});

interface SignInScreenProps extends DialogProps<void> {
  /** The address of the user who was signed in before. */
  initEmail: string;
}

/** Covers the whole window until the user has logged in again, or has logged out. */
export function SignInScreen({
  initEmail,
  dialogState,
  closeDialog,
  onDialogOpened,
  onDialogClosed,
}: SignInScreenProps) {
  // Both endings lead to onDialogClosed because the dialog has no result. The check for "opening"
  // is needed since a transition also ends on the way out, when the dialog must not be reported as
  // opened.
  return (
    <TransitionScreenHOC
      isOpen={dialogState !== "closing"}
      onOk={onDialogClosed}
      onClose={onDialogClosed}
      onTransitionEndContent={() => dialogState === "opening" && onDialogOpened()}
    >
      <SignInCard initEmail={initEmail} onLoggedIn={() => closeDialog()} />
    </TransitionScreenHOC>
  );
}

/**
 * The transition props are partial because SignInScreen creates the card without them and leaves
 * it to TransitionScreenHOC to add them.
 */
interface SignInCardProps extends Partial<TransitionScreenChildProps> {
  initEmail: string;
  onLoggedIn(): void;
}

function SignInCard({ initEmail, onLoggedIn, ...transition }: SignInCardProps) {
  const { classes, cx } = useStyles();
  return (
    <div
      role="dialog"
      aria-modal
      aria-label="Log In"
      ref={transition.containerRef}
      className={cx(classes.screen, !transition.opacityContainer && classes.hidden)}
      onTransitionEnd={transition.onTransitionEndContainer}
    >
      <div
        ref={transition.contentRef}
        className={cx(
          classes.card,
          !transition.opacity && classes.hidden,
          !transition.translate && classes.lowered,
        )}
        onTransitionEnd={transition.onTransitionEndContent}
      >
        <AuthorizationForm
          isReLogin
          defaultAuthorizationType="re-login"
          from="Settings"
          initialEmail={initEmail}
          onLoggedIn={onLoggedIn}
        />
      </div>
    </div>
  );
}
