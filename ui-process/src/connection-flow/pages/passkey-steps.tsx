import { useState } from "react";
import type { Connection } from "#shared/connecting/connection.ts";
import type { ConnectionFailure } from "#shared/connecting/connection-delegate.ts";
import { type PasskeyEntry, resolveKeyloomContext } from "#shared/records/keyloom-context.ts";
import { defineStyles } from "../../kit/define-styles.ts";
import { CheckIcon, ExternalLinkIcon, WarningIcon } from "../../kit/icons/interface-icons.tsx";
import { VellmarEntityIcon } from "../../kit/icons/vellmar-entity-icon.tsx";
import { CircularProgress } from "../../kit/layout/circular-progress.tsx";
import { Typography } from "../../kit/text/typography.tsx";
import { useIsCompactFlow } from "../compact.ts";
import { ActionBar, FlowButton, FlowPageLayout } from "./page-layout.tsx";

const useStyles = defineStyles()({
  list: { display: "flex", flexDirection: "column", gap: 10, minHeight: 0, overflowY: "auto" },
  row: {
    display: "flex",
    flexShrink: 0,
    alignItems: "center",
    gap: 12,
    width: "100%",
    minHeight: 56,
    padding: "8px 15px",
    border: "none",
    borderRadius: "var(--corner-radius-large)",
    background: "var(--cf-list-item-background)",
    boxShadow: "inset 0 0 0 2px transparent",
    color: "var(--text-primary)",
    cursor: "default",
    font: "inherit",
    textAlign: "left",
  },
  selected: { boxShadow: "inset 0 0 0 2px var(--button-accent)" },
  dimmed: { opacity: 0.6 },
  texts: { flex: 1, minWidth: 0 },
  type: { display: "flex", gap: 8 },
  divider: { width: 1, background: "var(--border-basic)" },
  failed: { display: "flex", alignItems: "center", gap: 5, color: "var(--orange)", fontSize: 12 },
  marker: {
    display: "flex",
    alignItems: "center",
    justifyContent: "center",
    width: 18,
    height: 18,
    border: "1px solid var(--border-strong)",
    borderRadius: "50%",
    color: "var(--white)",
  },
  marked: { borderColor: "transparent", background: "var(--button-accent)" },
});

/** Marks a passkey that this host has refused, or that is being tried. */
export function PasskeyStateBadge({ state }: Pick<PasskeyEntry, "state">) {
  const { classes } = useStyles();
  if (state === "processing") return <CircularProgress size={16} />;
  if (state !== "failed") return null;
  return (
    <span className={classes.failed}>
      Failed <WarningIcon width={14} height={14} />
    </span>
  );
}

export function PasskeyRow({ passkey: entry, onClick }: { passkey: PasskeyEntry; onClick?: () => void }) {
  const { classes, cx } = useStyles();
  const { passkey, meta, state } = entry;
  const isUsed = state === "to-use";
  return (
    // biome-ignore lint/a11y/useSemanticElements: a checkbox could not hold the texts of the row
    <button
      type="button"
      role="checkbox"
      aria-checked={isUsed}
      disabled={!onClick}
      className={cx(classes.row, state === "failed" && classes.dimmed)}
      onClick={onClick}
    >
      <span className={classes.texts}>
        <span className={classes.type}>
          <Typography bold>{meta?.type}</Typography>
          <span className={classes.divider} />
          <Typography color="secondary" title={meta?.opensshVersion}>
            {meta?.opensshVersion}
          </Typography>
        </span>
        <Typography ellipsis variant="body2" color="secondary" title={passkey.public_key}>
          {passkey.public_key}
        </Typography>
      </span>
      {state === "failed" ? (
        <PasskeyStateBadge state={state} />
      ) : (
        <span className={cx(classes.marker, isUsed && classes.marked)}>
          {isUsed && <CheckIcon width={10} height={10} />}
        </span>
      )}
    </button>
  );
}

interface RegularPasskeysStepProps {
  passkeys: PasskeyEntry[];
  onTryAgain: (passkeys: PasskeyEntry[]) => void;
  onEditHost?: () => void;
  onIntegrate?: () => void;
}

/** Shows which passkeys the host has refused, and lets the user choose among the others. */
export function RegularPasskeysStep({
  passkeys: given,
  onTryAgain,
  onEditHost,
  onIntegrate,
}: RegularPasskeysStepProps) {
  const { classes } = useStyles();
  const isCompact = useIsCompactFlow();
  const [passkeys, setPasskeys] = useState(given);
  const failed = passkeys.filter(({ state }) => state === "failed");
  const others = passkeys.filter(({ state }) => state !== "failed");
  const toggle = (entry: PasskeyEntry) =>
    setPasskeys(
      passkeys.with(passkeys.indexOf(entry), {
        ...entry,
        state: entry.state === "to-use" ? "unused" : "to-use",
      }),
    );
  return (
    <FlowPageLayout>
      <div className={classes.list}>
        {failed.length > 0 && <Typography bold>These passkeys are not valid for this host:</Typography>}
        {failed.map((entry) => (
          <PasskeyRow key={entry.passkey.public_key} passkey={entry} />
        ))}
        {others.length > 0 && <Typography bold>Select passkeys to connect in the next session:</Typography>}
        {others.map((entry) => (
          <PasskeyRow key={entry.passkey.public_key} passkey={entry} onClick={() => toggle(entry)} />
        ))}
      </div>
      <ActionBar
        left={onEditHost && <FlowButton onClick={onEditHost}>Edit host</FlowButton>}
        right={
          <>
            {onIntegrate && (
              <FlowButton
                onClick={onIntegrate}
                rightIcon={isCompact ? undefined : <ExternalLinkIcon width={14} height={14} />}
              >
                Integrate
              </FlowButton>
            )}
            <FlowButton
              color="accent"
              disabled={!others.some(({ state }) => state === "to-use")}
              onClick={() => onTryAgain(structuredClone(passkeys))}
            >
              Start over
            </FlowButton>
          </>
        }
      />
    </FlowPageLayout>
  );
}

type SecondaryAction = { type: "close"; onClose: () => void } | { type: "skip"; onSkip: () => void };

interface SecurityPasskeyHandlers {
  onSkipSecurityPasskeys: (updatedBiometricPasskeys?: PasskeyEntry[]) => void;
  onTryAgainWithSecurityPasskeys: (
    selected: PasskeyEntry,
    passkeys: PasskeyEntry[],
    options: { isRecovery: boolean; updatedBiometricPasskeys: PasskeyEntry[] },
  ) => void;
  onClose: () => void;
  /** Shows the connection as failed, with its log. */
  onSkipToError: () => void;
}

interface SecurityPasskeysRequest {
  passkeys: PasskeyEntry[];
  error: ConnectionFailure | null;
  updatedBiometricPasskeys: PasskeyEntry[];
}

/** The device-bound passkeys with the states of the last attempt. */
export const withUpdatedPasskeys = (
  passkeys: PasskeyEntry[],
  updated: readonly PasskeyEntry[],
): PasskeyEntry[] =>
  passkeys.map(
    (entry) => updated.find(({ passkey }) => passkey.public_key === entry.passkey.public_key) ?? entry,
  );

/** The props of the security key page, depending on what the previous attempt has tried. */
export function securityPasskeyStepProps(
  { passkeys, error, updatedBiometricPasskeys }: SecurityPasskeysRequest,
  { perHostKeyloomContexts, host }: Connection,
  handlers: SecurityPasskeyHandlers,
): SecurityPasskeysStepProps {
  const context = resolveKeyloomContext(perHostKeyloomContexts, host);
  const hasUpdated = updatedBiometricPasskeys.length > 0;
  const isRecovery = (Boolean(error) && hasUpdated) || context.recoveryFlow === "keyloom-recovery-fido2";
  const deviceBound = withUpdatedPasskeys(context.passkeys, updatedBiometricPasskeys).filter(
    ({ meta }) => context.keyloomMode === "default" || meta?.type === context.keyloomMode,
  );
  const skip = () => {
    const isAnyLeft = deviceBound.some(({ state }) => state !== "failed");
    if (isAnyLeft) handlers.onSkipSecurityPasskeys(isRecovery ? updatedBiometricPasskeys : undefined);
    else if (isRecovery || error) handlers.onSkipToError();
    else handlers.onSkipSecurityPasskeys();
  };
  return {
    passkeys,
    onContinue: (selected) =>
      handlers.onTryAgainWithSecurityPasskeys(selected, passkeys, { isRecovery, updatedBiometricPasskeys }),
    secondaryAction:
      deviceBound.length === 0 && !error
        ? { type: "close", onClose: handlers.onClose }
        : { type: "skip", onSkip: skip },
  };
}

interface SecurityPasskeysStepProps {
  passkeys: PasskeyEntry[];
  onContinue: (passkey: PasskeyEntry) => void;
  secondaryAction: SecondaryAction;
}

/** Lets the user log in with a passkey on a security key. */
export function SecurityPasskeysStep({ passkeys, onContinue, secondaryAction }: SecurityPasskeysStepProps) {
  const { classes } = useStyles();
  const [selected, setSelected] = useState<PasskeyEntry>();
  const isBusy = passkeys.some(({ state }) => state === "processing");
  return (
    <FlowPageLayout title="Select FIDO2 key to use it to connect">
      <div className={classes.list} role="listbox" aria-label="Security keys">
        {passkeys.map((entry) => (
          <SecurityPasskeyRow
            key={entry.passkey.remote_id ?? entry.passkey.public_key}
            passkey={entry}
            selected={entry === selected}
            onClick={() => !isBusy && setSelected(entry)}
            onDoubleClick={() => !isBusy && onContinue(entry)}
          />
        ))}
      </div>
      <ActionBar
        left={
          <FlowButton
            disabled={isBusy}
            onClick={secondaryAction.type === "skip" ? secondaryAction.onSkip : secondaryAction.onClose}
          >
            {secondaryAction.type === "skip" ? "Skip" : "Close"}
          </FlowButton>
        }
        right={
          <FlowButton
            color="accent"
            disabled={!selected || isBusy}
            onClick={() => selected && onContinue(selected)}
          >
            Continue
          </FlowButton>
        }
      />
    </FlowPageLayout>
  );
}

interface SecurityPasskeyRowProps {
  passkey: PasskeyEntry;
  selected: boolean;
  onClick: () => void;
  onDoubleClick: () => void;
}

export function SecurityPasskeyRow({
  passkey: entry,
  selected,
  onClick,
  onDoubleClick,
}: SecurityPasskeyRowProps) {
  const { classes, cx } = useStyles();
  const { passkey, state } = entry;
  return (
    <button
      type="button"
      role="option"
      aria-selected={selected}
      className={cx(classes.row, selected && classes.selected, state === "failed" && classes.dimmed)}
      onClick={onClick}
      onDoubleClick={onDoubleClick}
    >
      <VellmarEntityIcon icon="hardware_key" />
      <span className={classes.texts}>
        <Typography ellipsis bold title={passkey.label ?? undefined}>
          {passkey.label}
        </Typography>
        <Typography ellipsis variant="body2" color="secondary" title={passkey.public_key}>
          {passkey.public_key}
        </Typography>
      </span>
      <PasskeyStateBadge state={state} />
    </button>
  );
}
