import { CircularProgress } from "../../kit/layout/circular-progress.tsx";
import { SubmitButton } from "../../sign-in/parts/step.tsx";

export function EnableButton({ isBusy, disabled }: { isBusy: boolean; disabled?: boolean }) {
  return (
    <SubmitButton
      disabled={isBusy || disabled}
      leftIcon={isBusy && <CircularProgress size={14} color="inherit" />}
    >
      {isBusy ? "Enabling new encryption" : "Enable new encryption"}
    </SubmitButton>
  );
}
