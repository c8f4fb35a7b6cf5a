/*
 * Asks for the address, the username or both, depending on what the protocol requires and the
 * connection lacks. The typed text is kept in the "identity" step values, while the set of fields
 * is fixed when the page mounts. On submit the details are optionally saved, then applied to get a
 * completed host, and that host goes either to the waiting code or into a new connection attempt.
 */
import { useState } from "react";
import type { Host } from "#shared/records/host.ts";
import { requiresAddress, requiresUsername } from "#shared/records/protocols.ts";
import { FormInputField } from "../../kit/forms/input-field.tsx";
import { ContinueSplitButton, useSaveChoice } from "../controls/continue-split-button.tsx";
import type { FlowPageProps } from "../page-props.ts";
import { useHostCredentials } from "../use-host-credentials.ts";
import { useStepValues } from "../use-step-values.ts";
import { ActionBar, CloseButton, FlowPageLayout } from "./page-layout.tsx";

interface IdentityStepProps extends FlowPageProps {
  /** Missing while no connecting code waits for the answer. */
  onContinueConnection?: (host: Host) => void;
}

/** Asks for the details that are required to reach a host. */
export function IdentityStep(props: IdentityStepProps) {
  const { connection, onSubmit, onContinueConnection, onClose } = props;
  const { host, protocol, id } = connection;
  // Fields that were missing when the page appeared stay visible while they are being filled in.
  const [missing] = useState(() => ({
    address: requiresAddress(protocol) && !host.address,
    username: requiresUsername(protocol) && !connection.username,
  }));
  const [{ address = "", username = "" }, update] = useStepValues(id, "identity");
  const { canAttachIdentity, save, use } = useHostCredentials(props);
  // Text of nothing but spaces counts as empty, and a field that isn't shown never blocks.
  const isComplete = (!missing.address || address.trim()) && (!missing.username || username.trim());

  const proceed = (isSaved: boolean) => {
    // The form can be submitted from a field too, so the disabled button alone isn't enough.
    if (!isComplete) return;
    // Only what was asked for is passed on, so known values aren't overwritten. With just the
    // username missing and " root " typed, the credentials are { username: "root" } and the
    // changes are {}.
    const credentials = missing.username ? { username: username.trim() } : {};
    const changes = missing.address ? { address: address.trim() } : {};
    if (isSaved) save(credentials, changes);
    // Runs whether or not the user saves, because the host it returns is what this attempt
    // connects with.
    const completed = use(credentials, changes);
    // Waiting code takes the host and goes on by itself. Without it there is no attempt to
    // continue, so a copy of the connection with the completed host is submitted.
    if (onContinueConnection) onContinueConnection(completed);
    else onSubmit(connection.clone({ host: completed }));
  };
  const choice = useSaveChoice(proceed);
  return (
    <FlowPageLayout
      title={missing.address ? "Where do you want to connect?" : "Who do you want to log in as?"}
      onSubmit={choice.onClick}
    >
      {missing.address && (
        <FormInputField
          label="Address"
          value={address}
          autoFocus
          onChange={({ target }) => update({ address: target.value })}
        />
      )}
      {missing.username && (
        <FormInputField
          label="Username"
          value={username}
          autoFocus={!missing.address}
          onChange={({ target }) => update({ username: target.value })}
        />
      )}
      <ActionBar
        left={<CloseButton onClose={onClose} />}
        right={<ContinueSplitButton {...choice} ableToSave={canAttachIdentity} disabled={!isComplete} />}
      />
    </FlowPageLayout>
  );
}
