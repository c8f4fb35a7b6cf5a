import { useState } from "react";
import type { ConnectionFailure } from "#shared/connecting/connection-delegate.ts";
import type { PasskeyEntry } from "#shared/records/keyloom-context.ts";
import { defineStyles } from "../../kit/define-styles.ts";
import { CheckIcon, ExternalLinkIcon, WarningIcon } from "../../kit/icons/interface-icons.tsx";
import { VellmarEntityIcon } from "../../kit/icons/vellmar-entity-icon.tsx";
import { CircularProgress } from "../../kit/layout/circular-progress.tsx";
import { chosenFrame } from "../../kit/shared-rules.ts";
import { Typography } from "../../kit/text/typography.tsx";
import { useIsCompactFlow } from "../compact.ts";
import type { FlowPageProps } from "../page-props.ts";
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
  selected: chosenFrame,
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
function PasskeyStateBadge({ state }: Pick<PasskeyEntry, "state">) {
  const { classes } = useStyles();
  if (state === "processing") return <CircularProgress size={16} />;
  if (state !== "failed") return null;
  return (
    <span className={classes.failed}>
      Failed <WarningIcon width={14} height={14} />
    </span>
  );
}

function PasskeyRow({ passkey: entry, onClick }: { passkey: PasskeyEntry; onClick?: () => void }) {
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

interface RegularPasskeysStepProps extends FlowPageProps {
  passkeys: PasskeyEntry[];
}

/** Shows which passkeys the host has refused, and lets the user choose among the others. */
export function RegularPasskeysStep({
  passkeys: given,
  onTryOtherPasskeys,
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
              onClick={() => onTryOtherPasskeys({ passkeys: structuredClone(passkeys) })}
            >
              Start over
            </FlowButton>
          </>
        }
      />
    </FlowPageLayout>
  );
}

interface SecurityPasskeysStepProps extends FlowPageProps {
  passkeys: PasskeyEntry[];
  error: ConnectionFailure | null;
  /** The passkeys of this device that the last attempt has tried. */
  updatedBiometricPasskeys: PasskeyEntry[];
}

/** Lets the user log in with a passkey on a security key, or go on with the passkeys of this device. */
export function SecurityPasskeysStep(props: SecurityPasskeysStepProps) {
  const { passkeys, error, updatedBiometricPasskeys: updated, keyloomContext, onTryOtherPasskeys } = props;
  const { classes } = useStyles();
  const [selected, setSelected] = useState<PasskeyEntry>();
  const isBusy = passkeys.some(({ state }) => state === "processing");

  const { keyloomMode } = keyloomContext;
  const isRecovery =
    (error !== null && updated.length > 0) || keyloomContext.recoveryFlow === "keyloom-recovery-fido2";
  const ownPasskeys = keyloomContext.passkeys.map(
    (entry) => updated.find(({ passkey }) => passkey.public_key === entry.passkey.public_key) ?? entry,
  );
  const usable = ownPasskeys.filter(({ meta }) => keyloomMode === "default" || meta?.type === keyloomMode);

  const proceed = (chosen: PasskeyEntry) =>
    onTryOtherPasskeys(
      {
        selectedSecurityPasskey: chosen,
        securityPasskeys: passkeys,
        ...(isRecovery && { recoveryFlow: "keyloom-recovery-fido2" }),
        passkeys: ownPasskeys,
      },
      { skipConnectionFailed: true },
    );
  const skip = () => {
    const isAnyLeft = usable.some(({ state }) => state !== "failed");
    if (!isAnyLeft && (isRecovery || error)) return props.onSkipToError();
    onTryOtherPasskeys(
      {
        shouldSkipSecurityPasskeys: true,
        recoveryFlow: undefined,
        selectedSecurityPasskey: undefined,
        ...(isRecovery && { passkeys: ownPasskeys }),
      },
      { skipConnectionFailed: true },
    );
  };
  const canSkip = usable.length > 0 || error !== null;
  return (
    <FlowPageLayout title="Select FIDO2 key to use it to connect">
      <div className={classes.list} role="listbox" aria-label="Security keys">
        {passkeys.map((entry) => (
          <SecurityPasskeyRow
            key={entry.passkey.remote_id ?? entry.passkey.public_key}
            passkey={entry}
            selected={entry === selected}
            onClick={() => !isBusy && setSelected(entry)}
            onDoubleClick={() => !isBusy && proceed(entry)}
          />
        ))}
      </div>
      <ActionBar
        left={
          <FlowButton disabled={isBusy} onClick={canSkip ? skip : props.onClose}>
            {canSkip ? "Skip" : "Close"}
          </FlowButton>
        }
        right={
          <FlowButton
            color="accent"
            disabled={!selected || isBusy}
            onClick={() => selected && proceed(selected)}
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

function SecurityPasskeyRow({ passkey: entry, selected, onClick, onDoubleClick }: SecurityPasskeyRowProps) {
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
