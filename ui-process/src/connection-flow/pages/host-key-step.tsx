/*
 * Puts the question about a server's host key to the user and passes the answer to the question's
 * callback. The check result picks the page: one for a key that differs from the known one, one
 * for a server without a known key. Both take their handlers from the same hook, which answers the
 * waiting code and, where the user wants it, dispatches the action that records the key.
 */
import { type ReactNode, useEffect, useState } from "react";
import { useDispatch, useSelector } from "react-redux";
import { addKnownHost, replaceKnownHost } from "#shared/actions/entities.ts";
import { KnownHost } from "#shared/records/known-host.ts";
import { sameVault } from "#shared/records/vault.ts";
import { sshKnownHostsSelector } from "#shared/state/entity-selectors.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { canEditVaultDataSelector } from "#shared/state/vaults.ts";
import { defineStyles } from "../../kit/define-styles.ts";
import { Typography } from "../../kit/text/typography.tsx";
import { useContinueKey } from "../controls/use-continue-key.ts";
import type { FlowPageProps } from "../page-props.ts";
import type { HostKeyQuestion } from "../settle-host-key.ts";
import { AcceptButton, ActionBar, CloseButton, FlowButton, FlowPageLayout } from "./page-layout.tsx";

/**
 * A fingerprint has no spaces, so it must be allowed to break anywhere. It is selectable so that
 * the user can copy it for a comparison.
 */
const useStyles = defineStyles()({
  fingerprint: {
    padding: "10px 12px",
    borderRadius: "var(--corner-radius-medium)",
    background: "var(--cf-list-item-background)",
    fontFamily: "Source Code Pro, monospace",
    overflowWrap: "anywhere",
    userSelect: "text",
  },
});

type HostKeyStepProps = HostKeyQuestion & FlowPageProps;

/** Asks whether the key of a server is the right one. */
export function HostKeyStep(props: HostKeyStepProps) {
  // Results other than "mismatch" and "notfound" need no answer from the user and render nothing.
  if (props.checkResult === "mismatch") return <ChangedKeyPage {...props} />;
  return props.checkResult === "notfound" ? <NewKeyPage {...props} /> : null;
}

function useAnswers({ config, pubKey, callback, connection, onClose }: HostKeyStepProps) {
  const dispatch = useDispatch();
  const { host: address, port } = config;
  const canEditHost = useSelector((state: RootState) => canEditVaultDataSelector(state, connection.host));
  // Looks for an entry with the same name and port in the vault of this host. An entry in another
  // vault doesn't count, so it isn't offered for replacement.
  const isKnown = useSelector(sshKnownHostsSelector).some(
    (known) =>
      known.hostnames === KnownHost.buildHostName(address, port) && sameVault(known, connection.host),
  );
  // Makes a click handler for one of the two actions. The callback comes first, so the connection
  // goes on without waiting for the record.
  const record = (action: typeof addKnownHost | typeof replaceKnownHost) => () => {
    callback(true);
    const server = { host: address, port, pubKey, canEditHost };
    dispatch(action(KnownHost.createFromConnection(server, connection)));
  };
  return {
    canReplace: canEditHost && isKnown,
    replace: record(replaceKnownHost),
    add: record(addKnownHost),
    // Answers yes but dispatches nothing, so the list of known hosts stays as it is.
    trustOnce: () => callback(true),
    // The waiting code gets its "no" before the page closes; closing alone wouldn't call the
    // callback.
    refuse: () => {
      callback(false);
      onClose();
    },
  };
}

function ChangedKeyPage(props: HostKeyStepProps) {
  // This page registers no continue key, unlike NewKeyPage, so accepting a changed key takes one
  // of the buttons. When replacing is possible, "Replace" gets the accent colour and "Add as new"
  // loses it.
  const { canReplace, replace, add, refuse } = useAnswers(props);
  return (
    <FlowPageLayout
      titleColor="error"
      title={`The fingerprint for ${serverName(props)} has changed`}
      text="Vellmar notices a potential security breach."
    >
      <Fingerprint {...props} prefix="New " />
      <ActionBar
        left={
          <FlowButton color="destructive" onClick={refuse}>
            Cancel
          </FlowButton>
        }
        right={
          <>
            <AcceptButton color={canReplace ? "regular" : "accent"} onClick={add}>
              Add as new
            </AcceptButton>
            {canReplace && (
              <AcceptButton color="accent" onClick={replace}>
                Replace
              </AcceptButton>
            )}
          </>
        }
      />
    </FlowPageLayout>
  );
}

function NewKeyPage(props: HostKeyStepProps) {
  const { replace, trustOnce, refuse } = useAnswers(props);
  const isNarrow = useIsWindowNarrow();
  // Does the same as the accent button: accepts the key and records it.
  useContinueKey(props.isTabActive, replace);
  return (
    <FlowPageLayout
      title="Are you sure you want to connect?"
      text={`The authenticity of ${serverName(props)} can not be established.`}
    >
      <Fingerprint {...props} />
      <Typography color="primary">Do you want to add it to the list of known hosts?</Typography>
      <ActionBar
        left={<CloseButton onClose={refuse} />}
        right={
          <>
            <FlowButton onClick={trustOnce}>Continue</FlowButton>
            <FlowButton color="accent" onClick={replace}>
              {isNarrow ? "Add & continue" : "Add and continue"}
            </FlowButton>
          </>
        }
      />
    </FlowPageLayout>
  );
}

/**
 * Uses the same builder as the search in useAnswers, so the name on the page is the one that
 * entries are compared by.
 */
const serverName = ({ config }: HostKeyStepProps): string =>
  KnownHost.buildHostName(config.host, config.port);

/**
 * The prefix has to bring its own trailing space, because JSX drops the line break before the key
 * type: "New " and "ED25519" give "New ED25519 fingerprint is SHA256:".
 */
function Fingerprint({ keyType, fingerprint, prefix }: HostKeyStepProps & { prefix?: string }): ReactNode {
  const { classes } = useStyles();
  return (
    <div>
      <Typography color="secondary" variant="body2">
        {prefix}
        {keyType} fingerprint is SHA256:
      </Typography>
      <Typography color="primary" className={classes.fingerprint}>
        {fingerprint}
      </Typography>
    </div>
  );
}

const narrowWindow = "(width < 900px)";

function useIsWindowNarrow(): boolean {
  // Read in the initializer, so that the first render already has the right label.
  const [isNarrow, setNarrow] = useState(() => matchMedia(narrowWindow).matches);
  useEffect(() => {
    const query = matchMedia(narrowWindow);
    const update = () => setNarrow(query.matches);
    // Fires only when the width crosses the limit, not on every resize. At exactly 900px the
    // window doesn't count as narrow.
    query.addEventListener("change", update);
    return () => query.removeEventListener("change", update);
  }, []);
  return isNarrow;
}
