/*
 * Shows a welcome for three seconds and then calls onOk; unmounting it earlier cancels the call.
 */
import { useEffect } from "react";
import { DoneEmblem } from "../../kit/icons/emblems.tsx";
import { WizardScreen } from "../../team/parts/wizard.tsx";

const SHOWN_MS = 3000;
/**
 * "backwards" applies the animation's first frame during the 200 ms delay, so the screen doesn't
 * flash up before it fades in.
 */
const entry = { width: "100%", height: "100%", animation: "kit-fade-in 500ms 200ms backwards" };

export function EnterpriseSuccess({ onOk }: { onOk(): void }) {
  useEffect(() => {
    const timer = setTimeout(onOk, SHOWN_MS);
    return () => clearTimeout(timer);
  }, []);
  return (
    <div style={entry}>
      <WizardScreen
        picture={<DoneEmblem />}
        title="Welcome to Vellmar!"
        description="Enjoy collaborating with your colleagues."
      />
    </div>
  );
}
