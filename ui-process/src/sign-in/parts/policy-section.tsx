import type { ReactNode } from "react";
import { redirectToPrivacyPolicy, redirectToTermsOfUse } from "../../base/desktop/external-links.ts";
import { InlineButton } from "../../kit/buttons/inline-button.tsx";
import { Note } from "./step.tsx";

interface PolicySectionProps {
  separator?: "and" | "dot";
  /** The text before the two links. */
  lead?: ReactNode;
}

export function PolicySection({
  separator = "and",
  lead = "By continuing, you agree to the ",
}: PolicySectionProps) {
  return (
    <Note small>
      {lead}
      <InlineButton underline onClick={redirectToTermsOfUse}>
        Terms of Service
      </InlineButton>
      {separator === "dot" ? " ・ " : " and "}
      <InlineButton underline onClick={redirectToPrivacyPolicy}>
        Privacy Policy
      </InlineButton>
    </Note>
  );
}
