/*
 * Collects the user's first name, last name and team name as one step of the welcome flow. The
 * text lives in local state, seeded from the welcome machine, and reaches the machine only when
 * the form is submitted. A helper builds the props of each input, so that Enter walks from first
 * name to last name to team name. Skipping leaves the step without sending what was typed.
 */
import { type ChangeEvent, type KeyboardEvent, useState } from "react";
import { defineStyles } from "../../kit/define-styles.ts";
import { InputField } from "../../kit/forms/input-field.tsx";
import { Typography } from "../../kit/text/typography.tsx";
import { Link, Note, Step, SubmitButton } from "../../sign-in/parts/step.tsx";
import type { OnboardingData } from "../machine/welcome-context.ts";
import { useWelcomeFlowActor } from "../machine/welcome-flow-provider.tsx";

type Field = keyof OnboardingData["teamInfo"];

const useStyles = defineStyles()({ names: { display: "flex", gap: 10 }, last: { marginBottom: 10 } });

export function GetPersonal() {
  const { classes } = useStyles();
  const { context, send } = useWelcomeFlowActor();
  // Read on the first render only, so later changes of the machine's values don't show up in the
  // inputs.
  const [typed, setTyped] = useState(context.onboardingData.teamInfo);

  const field = (name: Field, placeholder: string, next?: Field) => ({
    name,
    placeholder,
    value: typed[name],
    onChange: ({ target }: ChangeEvent<HTMLInputElement | HTMLTextAreaElement>) =>
      setTyped((before) => ({ ...before, [name]: target.value })),
    onKeyDown(event: KeyboardEvent) {
      if (event.key !== "Enter" || !next) return;
      event.preventDefault();
      // A form exposes its inputs by name, so each input's name must stay equal to its Field key
      // for this lookup to work.
      (event.target as HTMLInputElement).form?.[next].focus();
    },
    fullWidth: true,
    autoComplete: "off",
  });
  // CONTINUE goes last, so that the machine already holds the three texts when it leaves the step.
  // They are sent untrimmed.
  const submit = () => {
    send({ type: "CHANGE_TEAM_NAME", data: typed.teamName });
    send({ type: "CHANGE_OWNER_FIRST_NAME", data: typed.ownerFirstName });
    send({ type: "CHANGE_OWNER_LAST_NAME", data: typed.ownerLastName });
    send({ type: "CONTINUE" });
  };

  // One field with visible text enables the button; three fields of spaces don't.
  return (
    <Step
      title="Let's get personal"
      description="Set your name and team to make collaboration smoother."
      onSubmit={submit}
    >
      <Typography color="secondary">Your name</Typography>
      <div className={classes.names}>
        <InputField autoFocus {...field("ownerFirstName", "First name", "ownerLastName")} />
        <InputField {...field("ownerLastName", "Last name", "teamName")} />
      </div>
      <Typography color="secondary">Team name</Typography>
      <InputField {...field("teamName", "My Team")} className={classes.last} />
      <SubmitButton disabled={Object.values(typed).every((text) => text.trim() === "")}>Next</SubmitButton>
      <Note>
        <Link color="regular" onClick={() => send({ type: "SKIP_GET_PERSONAL_STEP" })}>
          Skip
        </Link>
      </Note>
    </Step>
  );
}
