import { useState } from "react";
import { SIGN_ON_TITLES } from "#shared/cloud/sign-on.ts";
import { CircularProgress } from "../../kit/layout/circular-progress.tsx";
import type { SignOnWay } from "../account-steps.ts";
import { Step } from "./step.tsx";

/** Shown while the user signs in with a provider, outside this window. */
export function WaitingForSso({ way, spinnerSize }: { way: SignOnWay | undefined; spinnerSize: number }) {
  // The machine forgets the provider while this step still fades out.
  const [title] = useState(SIGN_ON_TITLES[way ?? "enterprise"]);
  return (
    <Step title={`Continue with ${title}`}>
      <CircularProgress size={spinnerSize} style={{ alignSelf: "center" }} />
    </Step>
  );
}
