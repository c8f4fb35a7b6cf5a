import { mdiDomain } from "@mdi/js";
import type { ReactNode } from "react";
import { siApple } from "simple-icons";
import { Button } from "../../kit/buttons/button.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { createIcon, createPathIcon } from "../../kit/icons/create-icon.tsx";
import { Typography } from "../../kit/text/typography.tsx";
import type { SendAccountEvent, SignOnWay } from "../account-steps.ts";

const GoogleIcon = createIcon(
  "GoogleIcon",
  { width: 16, height: 16, strokeWidth: 3 },
  <>
    <path d="M12.4 3.3A6.5 6.5 0 0 0 2.2 5.1" stroke="#EA4335" />
    <path d="M2.2 5.1a6.5 6.5 0 0 0 0 5.8" stroke="#FBBC05" />
    <path d="M2.2 10.9a6.5 6.5 0 0 0 10 2" stroke="#34A853" />
    <path d="M12.2 12.9A6.5 6.5 0 0 0 14.4 8H8" stroke="#4285F4" />
  </>,
);
const AppleIcon = createIcon(
  "AppleIcon",
  { width: 16, height: 16, viewBox: "0 0 24 24" },
  <path d={siApple.path} fill="currentColor" />,
);
const EnterpriseIcon = createPathIcon("EnterpriseIcon", mdiDomain, 16);

const useStyles = defineStyles()({
  divider: {
    display: "flex",
    alignItems: "center",
    gap: 10,
    "&::before, &::after": { content: '""', flex: 1, height: 1, background: "var(--border-basic)" },
  },
});

interface ProviderButtonProps {
  prefix?: string;
  onClick(): void;
  className?: string;
}

function SsoButton({
  icon,
  prefix = "",
  name,
  ...props
}: ProviderButtonProps & { icon: ReactNode; name: string }) {
  return (
    <Button fullWidth leftIcon={icon} {...props}>
      {prefix + name}
    </Button>
  );
}

const GoogleButton = (props: ProviderButtonProps) => (
  <SsoButton icon={<GoogleIcon />} name="Google" {...props} />
);
const AppleButton = (props: ProviderButtonProps) => (
  <SsoButton icon={<AppleIcon />} name="Apple" {...props} />
);
export const EnterpriseButton = (props: ProviderButtonProps) => (
  <SsoButton icon={<EnterpriseIcon />} name="Continue with SAML SSO" {...props} />
);

interface ProviderButtonsProps {
  /** Which buttons, from the top. */
  ways: readonly SignOnWay[];
  prefix: string;
  send: SendAccountEvent;
}

export function ProviderButtons({ ways, prefix, send }: ProviderButtonsProps) {
  return ways.map((way) => {
    if (way === "enterprise")
      return <EnterpriseButton key={way} onClick={() => send({ type: "SIGN_IN_WITH_ESSO" })} />;
    const ProviderButton = way === "google" ? GoogleButton : AppleButton;
    return (
      <ProviderButton
        key={way}
        prefix={prefix}
        onClick={() => send({ type: "SIGN_IN_WITH_SSO", data: way })}
      />
    );
  });
}

export function HorizontalDivider({ text }: { text: string }) {
  return (
    <Typography variant="body2" color="secondary" className={useStyles().classes.divider}>
      {text}
    </Typography>
  );
}
