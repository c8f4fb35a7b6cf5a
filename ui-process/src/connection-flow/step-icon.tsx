import { keyframes } from "@emotion/react";
import {
  mdiAccount,
  mdiDotsHorizontal,
  mdiFingerprint,
  mdiKeyboard,
  mdiKeyVariant,
  mdiLock,
  mdiPowerPlug,
  mdiPuzzle,
  mdiSerialPort,
  mdiShieldKey,
  mdiSwapHorizontal,
  mdiUsb,
} from "@mdi/js";
import type { FlowStep } from "#shared/connecting/connection-flow-steps.ts";
import { defineStyles } from "../kit/define-styles.ts";
import { createIcon, createPathIcon, type Icon } from "../kit/icons/create-icon.tsx";

const glyph = (path: string) => createPathIcon("StepGlyph", path, 13);

const ConnectionGlyph = glyph(mdiPowerPlug);
const SecretGlyph = glyph(mdiLock);
const KeyGlyph = glyph(mdiKeyVariant);
const SecurityKeyGlyph = glyph(mdiUsb);
const KeyloomGlyph = glyph(mdiShieldKey);
const TerminalGlyph = createIcon(
  "TerminalGlyph",
  { width: 12, height: 8, viewBox: "0 0 9 6" },
  <path d="M0.7 0.7L3 3L0.7 5.3M4.5 5.3H8.3" stroke="currentColor" strokeWidth="1.4" strokeLinecap="round" />,
);

/** By the step's icon name; all other steps show the connection icon. */
const glyphs: Record<string, Icon> = {
  identity: glyph(mdiAccount),
  fingerprint: glyph(mdiFingerprint),
  serialOptions: glyph(mdiSerialPort),
  requestPassphrase: SecretGlyph,
  requestPIN: SecretGlyph,
  authInteractive: SecretGlyph,
  multikeySunsetNotice: KeyGlyph,
  chooseKey: KeyGlyph,
  requestSignature: KeyGlyph,
  requestSKPresence: SecurityKeyGlyph,
  discoverableKeys: SecurityKeyGlyph,
  keyboardInteractive: glyph(mdiKeyboard),
  setupShellIntegration: glyph(mdiPuzzle),
  terminal: TerminalGlyph,
  portForwarding: glyph(mdiSwapHorizontal),
  collapsed: glyph(mdiDotsHorizontal),
  connectedWithKeyloomPasskey: KeyloomGlyph,
  connectingWithKeyloom: KeyloomGlyph,
  chooseKeyloomRegularPasskeys: KeyloomGlyph,
  chooseKeyloomSecurityPasskeys: KeyloomGlyph,
};

export const getStepGlyph = (icon: string): Icon => glyphs[icon] ?? ConnectionGlyph;

export const statusColors: Record<FlowStep["status"], string> = {
  disabled: "var(--cf-step-disabled)",
  progress: "var(--blue)",
  error: "var(--red-dark)",
  success: "var(--button-accent)",
  warning: "var(--orange)",
};

const turn = keyframes({ to: { rotate: "360deg" } });
const appear = keyframes({ from: { scale: 0.5, opacity: 0 } });
const vanish = keyframes({ to: { opacity: 0 } });

const useStyles = defineStyles()({
  step: {
    position: "relative",
    display: "flex",
    flexShrink: 0,
    alignItems: "center",
    justifyContent: "center",
    width: 24,
    height: 24,
    borderRadius: "50%",
    color: "var(--white)",
    background: "currentColor",
    transition: "color 0.3s",
  },
  glyph: { position: "relative", display: "flex", color: "var(--white)" },
  ring: { position: "absolute", inset: -4, width: 32, height: 32, pointerEvents: "none" },
  show: { animation: `${appear} 0.7s both, ${turn} 1s linear infinite` },
  active: { animation: `${turn} 1s linear infinite` },
  hide: { animation: `${turn} 1s linear infinite, ${vanish} 0.5s 0.7s forwards` },
  finish: { animation: `${turn} 1s linear infinite, ${vanish} 0.5s 0.5s forwards` },
});

interface StepIconProps {
  step: Pick<FlowStep, "name" | "icon" | "status" | "animation">;
  isTabActive: boolean;
  className?: string;
}

/** One step of a connection, with a ring that spins while the step is in progress. */
export function StepIcon({ step, isTabActive, className }: StepIconProps) {
  const { classes, cx } = useStyles();
  const { name, icon, status, animation } = step;
  const Glyph = getStepGlyph(icon);
  // A user who returns to a failed connection must not find a ring still spinning.
  const hasRing = animation !== "none" && (isTabActive || status !== "error");
  return (
    <span className={cx(classes.step, className)} style={{ color: statusColors[status] }} title={name}>
      {hasRing && (
        <svg key={animation} className={cx(classes.ring, classes[animation])} viewBox="0 0 32 32" aria-hidden>
          <path
            d="M16 29A13 13 0 1 0 3 16"
            fill="none"
            stroke="currentColor"
            strokeWidth="5"
            strokeLinecap="round"
          />
        </svg>
      )}
      <span className={classes.glyph}>
        <Glyph />
      </span>
    </span>
  );
}
