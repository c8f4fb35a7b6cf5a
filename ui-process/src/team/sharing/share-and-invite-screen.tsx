/*
 * Collects the two answers a team setup needs, a credentials mode and a list of invitees, and
 * hands both to the parent in one submit. With the sharing selector they sit in two cards, and a
 * single boolean says which card is open, so one is open and the other closed at all times. Both
 * answers live in the screen's own state, above the cards, so they outlast the unmounting of a
 * closed card's content. The accent button serves both steps: it leads to the other card until
 * that one is answered, then submits.
 */
import ButtonBase from "@mui/material/ButtonBase";
import { type ReactNode, useState } from "react";
import { Button, defineStyles, Typography } from "../../kit/index.ts";
import { ellipsis, innerFocusRing, scrollingArea } from "../../kit/shared-rules.ts";
import { Chevron } from "../parts/chevron.tsx";
import { WizardForm } from "../parts/wizard.tsx";
import { CredentialsModeChooser } from "./credentials-mode-chooser.tsx";
import { InviteesAvatarSummary, InvitePanel } from "./invite-panel.tsx";
import type { TeamSetup } from "./share-and-invite-flow.ts";

interface ShareAndInviteScreenProps {
  title: string;
  initial: TeamSetup;
  hasSharingSelector: boolean;
  onCancel(): void;
  onSubmit(setup: TeamSetup): void;
}

/**
 * A flex child won't become smaller than its content by default. The zero minimum lifts that, so a
 * long list scrolls inside its card instead of stretching it.
 */
const column = { display: "flex", flexDirection: "column", minHeight: 0 } as const;

const useStyles = defineStyles()({
  body: { ...column, flex: 1, gap: 10, padding: "30px 40px 20px" },
  title: { flexShrink: 0, marginBottom: 10, textAlign: "center" },
  card: {
    ...column,
    flexShrink: 0,
    borderRadius: "var(--corner-radius-large)",
    boxShadow: "inset 0 0 0 1px var(--border-basic)",
  },
  openCard: { flexShrink: 1 },
  header: {
    flexShrink: 0,
    gap: 10,
    height: 52,
    padding: "0 20px",
    borderRadius: "inherit",
    color: "var(--text-primary)",
    cursor: "default",
    font: "inherit",
    fontSize: 14,
    textAlign: "left",
    "&:focus-visible": innerFocusRing,
  },
  headerText: { flex: 1, ...ellipsis },
  chosen: { color: "var(--text-secondary)" },
  content: { ...column, padding: "0 20px 20px", ...scrollingArea },
});

/** The two questions of setting a team up. It is done when both are answered, in whichever order. */
export function ShareAndInviteScreen(props: ShareAndInviteScreenProps) {
  const { initial, hasSharingSelector } = props;
  const { classes } = useStyles();
  // Without the selector there is no first step, so the screen starts on the invites and stays
  // there.
  const [isOnInvites, setOnInvites] = useState(!hasSharingSelector);
  const [invites, setInvites] = useState(initial.invites);
  // Null means not chosen yet. The fixed mode counts as an answer, so without the selector the
  // button reads "Done" from the start.
  const [mode, setMode] = useState(hasSharingSelector ? initial.credentialsMode : "no_credentials_sharing");
  // Both card headers call this, so a click on the open card's header closes it and opens the
  // other.
  const switchStep = () => setOnInvites(!isOnInvites);

  const [hasMode, hasInvites] = [mode !== null, invites.length > 0];
  // Say a mode is chosen and nobody is invited. On step 1 the pair is [true, false]: the button is
  // enabled and reads "Next". On step 2 it is [false, true]: the button reads "Done" but stays
  // disabled until the first invitee.
  const [isThisAnswered, isOtherAnswered] = isOnInvites ? [hasInvites, hasMode] : [hasMode, hasInvites];
  const invitePanel = <InvitePanel invites={invites} onChange={setInvites} />;

  return (
    <WizardForm
      left={
        <Button variant="ghost" onClick={() => props.onCancel()}>
          Cancel
        </Button>
      }
      right={
        <Button
          color="accent"
          disabled={!isThisAnswered}
          onClick={() =>
            isOtherAnswered ? props.onSubmit({ invites, credentialsMode: mode }) : switchStep()
          }
        >
          {isOtherAnswered ? "Done" : "Next"}
        </Button>
      }
    >
      <div className={classes.body}>
        <Typography component="h2" variant="h2" color="primary" className={classes.title}>
          {props.title}
        </Typography>
        {hasSharingSelector ? (
          <>
            <StepCard
              isOpen={!isOnInvites}
              onToggle={switchStep}
              title={
                <>
                  <b>Step 1:</b> select what access is used in your team
                  {hasMode && isOnInvites && (
                    <span className={classes.chosen}>
                      {"\u00a0"} - {mode === "credentials_sharing" ? "shared" : "private"} credentials
                    </span>
                  )}
                </>
              }
            >
              <CredentialsModeChooser variant="shareAndInviteDialog" value={mode} onChange={setMode} />
            </StepCard>
            <StepCard
              isOpen={isOnInvites}
              onToggle={switchStep}
              title={
                <>
                  <b>Step 2:</b> invite people to your team
                </>
              }
              summary={hasInvites && !isOnInvites && <InviteesAvatarSummary invites={invites} />}
            >
              {invitePanel}
            </StepCard>
          </>
        ) : (
          invitePanel
        )}
      </div>
    </WizardForm>
  );
}

interface StepCardProps {
  isOpen: boolean;
  onToggle(): void;
  title: ReactNode;
  /**
   * Callers may pass the false of a && expression, for which React draws nothing.
   */
  summary?: ReactNode;
  children: ReactNode;
}

/**
 * Children are mounted only while the card is open, so state they keep themselves is lost on
 * closing.
 */
function StepCard({ isOpen, onToggle, title, summary, children }: StepCardProps) {
  const { classes, cx } = useStyles();
  return (
    <section className={cx(classes.card, isOpen && classes.openCard)}>
      <ButtonBase disableRipple aria-expanded={isOpen} className={classes.header} onClick={() => onToggle()}>
        <span className={classes.headerText}>{title}</span>
        {summary}
        <Chevron isOpen={isOpen} />
      </ButtonBase>
      {isOpen && <div className={classes.content}>{children}</div>}
    </section>
  );
}
