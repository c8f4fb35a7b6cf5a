/*
 * Asks for the first and last name and saves them to the account. Refusals by the service that
 * concern a field are shown at that field, and other failures go to the flow's error screen. The
 * step is done once the name is stored and the profile has been loaded again.
 */
import { useState } from "react";
import { refreshUserProfile, updateUserFullName } from "#shared/actions/account.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import { refusalOf } from "#shared/failure.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { NameEmblem } from "../../kit/icons/emblems.tsx";
import { Button, InputField } from "../../kit/index.ts";
import { WizardScreen } from "../../team/parts/wizard.tsx";
import { isValidName, type StepProps } from "../step-props.ts";

/**
 * The first entries double as keys of the typed names and of the refusals, and as the inputs' name
 * attributes.
 */
const fields = [
  ["firstName", "First name"],
  ["lastName", "Last name"],
] as const;

export function EnterUserName({ onDone, setError }: StepProps) {
  const runner = useWorkflows();
  const [names, setNames] = useState({ firstName: "", lastName: "" });
  /** What the service has said about each field. */
  const [refusals, setRefusals] = useState<Partial<typeof names>>({});
  const [isSubmitting, setSubmitting] = useState(false);

  async function submit(): Promise<void> {
    setSubmitting(true);
    try {
      const trimmed = { firstName: names.firstName.trim(), lastName: names.lastName.trim() };
      await dispatchRequest(runner, updateUserFullName, trimmed);
      await dispatchRequest(runner, refreshUserProfile, undefined);
      onDone();
    } catch (failure) {
      // A last name of 101 letters, for instance, passes the local check and comes back as a
      // refusal of lastName. The form then stays open with what was typed.
      const firstName = refusalOf(failure, "firstName");
      const lastName = refusalOf(failure, "lastName");
      if (firstName || lastName) setRefusals({ firstName, lastName });
      else setError(failure);
      setSubmitting(false);
    }
  }

  // A refused field blocks the button until it is edited, so the same value can't be sent again
  // unchanged.
  const isValid = fields.every(([name]) => isValidName(names[name]) && !refusals[name]);
  return (
    <WizardScreen
      width={360}
      picture={<NameEmblem />}
      title="What is your name?"
      description="Help your team recognize you in Vellmar."
      right={
        <Button type="submit" color="accent" disabled={!isValid} progress={isSubmitting}>
          Continue
        </Button>
      }
      onSubmit={submit}
    >
      {fields.map(([name, placeholder]) => (
        <InputField
          key={name}
          fullWidth
          autoFocus={name === "firstName"}
          name={name}
          placeholder={placeholder}
          value={names[name]}
          error={refusals[name] ? { message: refusals[name] } : null}
          onChange={({ target }) => {
            setNames({ ...names, [name]: target.value });
            // Clears the refusal of the edited field alone; the other one still holds for its
            // unchanged value.
            setRefusals({ ...refusals, [name]: undefined });
          }}
        />
      ))}
    </WizardScreen>
  );
}
