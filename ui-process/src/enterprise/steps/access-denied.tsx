/*
 * Tells the user that the department's manager said no, and leads back to the choice of a location
 * by button or by Enter. Both ways run the same function, which clears the pending flag before it
 * calls onDone.
 */
import { useEffect } from "react";
import { useDispatch } from "react-redux";
import { setPendingAccessFlag } from "#shared/state/enterprise-plan.ts";
import { WarningEmblem } from "../../kit/icons/emblems.tsx";
import { Button } from "../../kit/index.ts";
import { WizardScreen } from "../../team/parts/wizard.tsx";

export function AccessDenied({ onDone }: { onDone(): void }) {
  const dispatch = useDispatch();
  const goOn = () => {
    // The waiting screen leaves the flag set after a refusal, so it has to be cleared here.
    dispatch(setPendingAccessFlag(false));
    onDone();
  };
  useEffect(() => {
    const listening = new AbortController();
    const onKey = (event: KeyboardEvent) => {
      if (event.key !== "Enter") return;
      // The same press must not go on to confirm the next step.
      event.preventDefault();
      // Stops listening before going on, so a held or repeated Enter can't run this twice.
      listening.abort();
      goOn();
    };
    // A dialog keeps its keys from bubbling.
    addEventListener("keydown", onKey, { capture: true, signal: listening.signal });
    return () => listening.abort();
  }, []);
  return (
    <WizardScreen
      picture={<WarningEmblem />}
      title="Your request has been declined"
      description={
        <>
          The manager of the department has rejected your access request.
          <br />
          Please choose another department to continue.
        </>
      }
      right={
        <Button color="accent" onClick={goOn}>
          Join another department
        </Button>
      }
    />
  );
}
