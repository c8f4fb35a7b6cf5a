/*
 * Renders steps of the migration wizard and makes the requests behind them. Setup looks for
 * devices and team members that still need an update and picks the next step by the result,
 * UpdateDevices lists them, and EnterPassword sends the password that carries out the migration.
 * Both kinds of work run inside `unlessMigrated`, so an account that is already migrated skips
 * them, and a failure comes back to the step, which shows it as a card or an error line. The two
 * closing steps are built by one factory and differ in their texts.
 */
import { useEffect, useState } from "react";
import { useSelector } from "react-redux";
import { getStaleEncryptionDevicesList, migrateToNewCryptoSystem } from "#shared/actions/account.ts";
import { getTeamMemberStaleEncryptionList } from "#shared/actions/team.ts";
import { sequentialSync } from "#shared/state/sync.ts";
import { isTeamOwnerSelector } from "#shared/state/user.ts";
import { redirectToNewEncryptionDoc } from "../../base/desktop/external-links.ts";
import { defineStyles } from "../../kit/define-styles.ts";
import {
  DoneEmblem,
  ErrorEmblem,
  OfflineEmblem,
  PasswordEmblem,
  ShieldEmblem,
  UpdateEmblem,
} from "../../kit/icons/emblems.tsx";
import { UserListItem } from "../../kit/lists/user-list-item.tsx";
import { scrollingArea } from "../../kit/shared-rules.ts";
import { Typography } from "../../kit/text/typography.tsx";
import { capitalize, ENCRYPTION_PASSWORD_DISPLAY as term } from "../../sign-in/encryption-password.ts";
import { PasswordField } from "../../sign-in/parts/fields.tsx";
import { ErrorLine, Link, SecondButton, Step, SubmitButton } from "../../sign-in/parts/step.tsx";
import { EnableButton } from "./enable-button.tsx";
import { NETWORK_FAILURE, readMigrationFailure } from "./migration-failures.ts";
import type { StepProps } from "./step-props.ts";
import { useCountdown } from "./use-countdown.ts";

/**
 * Caps the devices alone; members are listed in full, and the box scrolls once it reaches its
 * maximum height.
 */
const LISTED_DEVICES = 10;

/**
 * The faces of the one setup step. A failure swaps the card inside Setup while the machine stays
 * in its setup state, so a retry starts from the same place.
 */
const setupCards = {
  intro: {
    picture: ShieldEmblem,
    title: "Enable new encryption",
    description: (
      <>
        We've updated the data encryption algorithm to make it even more secure.{" "}
        <Link onClick={redirectToNewEncryptionDoc}>Learn more</Link> about new encryption.
      </>
    ),
  },
  offline: {
    picture: OfflineEmblem,
    title: "Connection error",
    description: "Please make sure that your internet connection is active to proceed.",
  },
  error: {
    picture: ErrorEmblem,
    title: "Something went wrong",
    description: "Looks like there was an error with your request. Please try again.",
  },
};

export function Setup({ send, ask, unlessMigrated }: StepProps) {
  const isOwner = useSelector(isTeamOwnerSelector);
  const [card, setCard] = useState<keyof typeof setupCards>("intro");
  const [isBusy, setBusy] = useState(false);

  const findOutdated = async () => {
    // The sync is awaited first, so when it fails no list is fetched and the wizard stays on this
    // step with a Retry card.
    await ask(sequentialSync, "does-not-block-ui");
    const { objects: devices } = await ask(getStaleEncryptionDevicesList, undefined);
    // Members are requested for a team owner alone. For anyone else the list is empty, and their
    // own devices decide the next step.
    const members = isOwner ? (await ask(getTeamMemberStaleEncryptionList, undefined)).objects : [];
    // No devices and one member give 0 + 1 > 0, so that member alone brings up the update step.
    // With 0 + 0 the wizard goes straight to the password.
    send(
      devices.length + members.length > 0
        ? { type: "CONTINUE_WITH_DEVICES", devices, members }
        : { type: "CONTINUE" },
    );
  };
  const run = async () => {
    // The Retry button is not disabled during a run, so this check is what keeps a second click
    // from starting a parallel search.
    if (isBusy) return;
    setBusy(true);
    // The catch also covers the profile check inside `unlessMigrated`. Status 0 counts as offline
    // even when the browser believes it is online; a 500 gives the error card. The card is not
    // reset on a retry, so it stays until the machine moves on.
    await unlessMigrated(findOutdated).catch((failure) =>
      setCard(!navigator.onLine || readMigrationFailure(failure).status === 0 ? "offline" : "error"),
    );
    // Reached after failures too, because the catch above has already handled them.
    setBusy(false);
  };
  return (
    <Step {...setupCards[card]} onSubmit={run}>
      {card === "intro" ? <EnableButton isBusy={isBusy} /> : <SubmitButton>Retry</SubmitButton>}
      <SecondButton disabled={card === "intro" && isBusy} onClick={() => send({ type: "CLOSE" })}>
        Do it later
      </SecondButton>
    </Step>
  );
}

const useStyles = defineStyles()({
  outdated: {
    maxHeight: 250,
    marginBottom: 10,
    padding: "15px 20px",
    borderRadius: "var(--corner-radius-large)",
    background: "var(--surface-additional-light)",
    ...scrollingArea,
    "& ul": { margin: "5px 0", padding: 0, fontSize: 14, lineHeight: "28px", listStyle: "none" },
  },
  member: { minHeight: 40, padding: 0, "&:hover": { background: "none" } },
});

export function UpdateDevices({ context: { outdatedDevices, outdatedMembers }, send }: StepProps) {
  const { classes } = useStyles();
  // `toSorted` returns a copy, so the array in the machine's context keeps its order. Sorting has
  // to come before the cut: of 12 devices, the two with the oldest activity are dropped.
  const devices = outdatedDevices
    .toSorted((one, other) => other.latest_activity.localeCompare(one.latest_activity))
    .slice(0, LISTED_DEVICES);
  return (
    <Step
      picture={UpdateEmblem}
      title="Latest Vellmar version required"
      onSubmit={() => send({ type: "CONTINUE" })}
    >
      <div className={classes.outdated}>
        {devices.length > 0 && (
          <>
            <Typography color="secondary">For the following devices:</Typography>
            <ul>
              {devices.map(({ id, name }) => (
                <li key={id}>{name}</li>
              ))}
            </ul>
          </>
        )}
        {outdatedMembers.length > 0 && (
          <>
            <Typography color="secondary">For the following team members:</Typography>
            <ul>
              {outdatedMembers.map((member) => (
                <UserListItem
                  key={member.user_id}
                  user={member}
                  singleLine
                  iconSize="large"
                  className={classes.member}
                />
              ))}
            </ul>
          </>
        )}
      </div>
      <SubmitButton autoFocus>Continue</SubmitButton>
    </Step>
  );
}

export function EnterPassword({ send, ask, isSubmitting, unlessMigrated }: StepProps) {
  const [password, setPassword] = useState("");
  const [error, setError] = useState("");
  // Covers the work of this step and drives its button's progress, while `isSubmitting` says that
  // some window is working, this one or another.
  const [isBusy, setBusy] = useState(false);
  const [seconds, startCountdown] = useCountdown();
  // While a wait runs, each new second rewrites the error line. Typing clears the text, and the
  // next second puts it back.
  useEffect(() => {
    if (seconds > 0) setError(`Too many attempts. Try again in ${seconds} seconds.`);
  }, [seconds]);

  const submit = async () => {
    setBusy(true);
    try {
      // Success is sent from inside the work, so it cannot follow ALREADY_MIGRATED, for which the
      // work is skipped.
      await unlessMigrated(() =>
        ask(migrateToNewCryptoSystem, { password }).then(() => send({ type: "MIGRATION_SUCCESS" })),
      );
    } catch (failure) {
      const { status, waitMs, text } = readMigrationFailure(failure);
      // A 429 sets no text here: it starts the countdown, and the effect above writes the message.
      // "Expected available in 59.0 seconds." gives 59,000 ms, so the text starts at 59 seconds.
      // For other statuses the service's own words win, such as a refusal of the password.
      if (status === 429) startCountdown(waitMs);
      else setError(status === 0 ? NETWORK_FAILURE : text);
    }
    setBusy(false);
  };
  return (
    <Step
      picture={PasswordEmblem}
      title="Enter your encryption password to migrate your data"
      description="Enter your encryption password to migrate your data to the new, more secure encryption algorithm."
      onSubmit={submit}
    >
      <PasswordField
        label={capitalize(term)}
        value={password}
        error={error !== ""}
        disabled={isSubmitting}
        onChange={(text) => {
          // The error belongs to the password that was sent, so it goes as soon as the text
          // changes.
          setPassword(text);
          setError("");
        }}
      />
      <ErrorLine error={error ? { message: error } : null} />
      <EnableButton isBusy={isBusy} disabled={isSubmitting || !password} />
      <SecondButton disabled={isBusy || isSubmitting} onClick={() => send({ type: "FORGOT_PASSWORD" })}>
        Forgot {term}?
      </SecondButton>
    </Step>
  );
}

/**
 * Returns a component, so it must be called at module level. A call during a render would create a
 * new component type each time, and React would remount the step.
 */
const lastStep = (title: string, description: string) =>
  function LastStep({ send }: StepProps) {
    return (
      <Step
        picture={DoneEmblem}
        title={title}
        description={description}
        onSubmit={() => send({ type: "CLOSE_SUCCESS" })}
      >
        <SubmitButton autoFocus>Done</SubmitButton>
      </Step>
    );
  };

export const AlreadyMigrated = lastStep(
  "New encryption is already enabled",
  "The new encryption is already enabled for your account.\nYour data is now protected by the new data encryption algorithm.",
);

export const Success = lastStep(
  "Successfully migrated to the new encryption algorithm!",
  "Your data is now protected by the new data encryption algorithm. Update Vellmar to the latest version on all of your devices.",
);
