import { type ReactNode, useEffect, useRef, useState } from "react";
import { useDispatch, useSelector } from "react-redux";
import { KnownHost } from "#shared/records/known-host.ts";
import { sshKnownHostsSelector } from "#shared/state/entity-selectors.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { canEditVaultDataSelector } from "#shared/state/vaults.ts";
import type { ButtonProps } from "../../kit/buttons/button.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { Typography } from "../../kit/text/typography.tsx";
import { useContinueKey } from "../controls/use-continue-key.ts";
import type { FlowPageProps } from "../page-props.ts";
import { type HostKeyQuestion, waysToAccept } from "../settle-host-key.ts";
import { ActionBar, CloseButton, FlowButton, FlowPageLayout } from "./page-layout.tsx";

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
  if (props.checkResult === "mismatch") return <ChangedKeyPage {...props} />;
  return props.checkResult === "notfound" ? <NewKeyPage {...props} /> : null;
}

function useAnswers(props: HostKeyStepProps) {
  const { callback, connection, onClose } = props;
  const dispatch = useDispatch();
  const canEditHost = useSelector((state: RootState) => canEditVaultDataSelector(state, connection.host));
  const knownHosts = useSelector(sshKnownHostsSelector);
  return {
    ...waysToAccept(props, { connection, knownHosts, canEditHost, dispatch }),
    refuse: () => {
      callback(false);
      onClose();
    },
  };
}

function ChangedKeyPage(props: HostKeyStepProps) {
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

/** Ignores a mouse that has not moved to it: the page may come up under a click that is meant for something else. */
function AcceptButton({
  onClick,
  ...props
}: Pick<ButtonProps, "color" | "children"> & { onClick: () => void }) {
  const hasMovedHere = useRef(false);
  return (
    <FlowButton
      {...props}
      onPointerMove={({ movementX, movementY }) => {
        hasMovedHere.current ||= movementX !== 0 || movementY !== 0;
      }}
      // It must not get the focus either, or the next Enter would press it.
      onMouseDown={(event) => {
        if (!hasMovedHere.current) event.preventDefault();
      }}
      onClick={({ nativeEvent }) => {
        const isByMouse = (nativeEvent as PointerEvent).pointerType === "mouse";
        if (!isByMouse || hasMovedHere.current) onClick();
      }}
    />
  );
}

function NewKeyPage(props: HostKeyStepProps) {
  const { replace, trustOnce, refuse } = useAnswers(props);
  const isNarrow = useIsWindowNarrow();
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

const serverName = ({ config }: HostKeyStepProps): string =>
  KnownHost.buildHostName(config.host, config.port);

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
  const [isNarrow, setNarrow] = useState(() => matchMedia(narrowWindow).matches);
  useEffect(() => {
    const query = matchMedia(narrowWindow);
    const update = () => setNarrow(query.matches);
    query.addEventListener("change", update);
    return () => query.removeEventListener("change", update);
  }, []);
  return isNarrow;
}
