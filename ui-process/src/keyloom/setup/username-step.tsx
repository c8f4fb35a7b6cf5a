/*
 * Shows the form for the username and sends the name to `setupKeyloom` on submit. The request's
 * state governs the form: while it runs, the field and the cancel button are disabled and the main
 * button shows progress. `onCreated` follows only a successful request, so after a failure the
 * form stays, with the typed name and the error.
 */
import { useState } from "react";
import { setupKeyloom } from "#shared/actions/keyloom.ts";
import { Button, Typography } from "../../kit/index.ts";
import { CancelButton, DialogField, KeyloomDialog } from "../parts/keyloom-dialog.tsx";
import { PersonEmblem } from "../parts/keyloom-icons.tsx";
import { KeyloomLinkWithUsernamePreview } from "../parts/link-preview.tsx";
import { useRequest } from "../parts/use-request.ts";
import { useKeyloomAnalytics } from "../use-keyloom-analytics.ts";

/** Asks for the public name and creates the identity. The rules for names are the service's. */
export function KeyloomUsernameStep({
  onCancel,
  onCreated,
}: {
  onCancel: () => void;
  onCreated: () => void;
}) {
  const { wizard_id } = useKeyloomAnalytics();
  const creation = useRequest(setupKeyloom);
  // Here the name only has to be non-empty. Anything else wrong with it shows up as the request's
  // error.
  const [username, setUsername] = useState("");
  return (
    <KeyloomDialog
      icon={<PersonEmblem />}
      title="Choose your Keyloom username"
      text={"This username can be used as a default username\nfor SSH authentication."}
      start={<CancelButton disabled={creation.isRunning} onClick={onCancel} />}
      end={
        <Button type="submit" color="accent" disabled={!username} progress={creation.isRunning}>
          Continue
        </Button>
      }
      onSubmit={async () => (await creation.send({ username, wizard_id })) && onCreated()}
    >
      <DialogField
        placeholder="username"
        value={username}
        disabled={creation.isRunning}
        error={creation.error}
        onChange={(text) => {
          // The error belongs to the name that was sent, so the first edit after it takes it away.
          setUsername(text);
          creation.clearError();
        }}
      />
      <Typography color="secondary">Easy way to get your public keys from anywhere.</Typography>
      <KeyloomLinkWithUsernamePreview username={username} />
    </KeyloomDialog>
  );
}
