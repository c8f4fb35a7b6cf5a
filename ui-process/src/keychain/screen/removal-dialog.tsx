/*
 * Asks for a yes before keychain records are removed, and offers that question to callers as a
 * promise. The records come in already split by kind, because each kind is listed through its own
 * presenter, while the wording counts SSH keys and hardware keys together.
 */
import { hardwareKeyPresenter, identityPresenter, sshKeyPresenter } from "#shared/records/presenters.ts";
import { dialogPromisify } from "../../base/dialogs/dialog-promisify.tsx";
import { RemovalContent, RemovalRows } from "../../forms/index.ts";
import { ConfirmDialog, formatEntitiesCounts, Typography, withStyleWrapper } from "../../kit/index.ts";
import type { splitByKind } from "./keychain-entities.ts";

interface RemovalProps extends ReturnType<typeof splitByKind> {
  onOk?: () => void;
  onClose: () => void;
}

function Removal({ sshKeys, hardwareKeys, identities, onOk, onClose }: RemovalProps) {
  const keys = [...sshKeys, ...hardwareKeys];
  // Words the same two counts for the title and for the sentence below it. One SSH key and one
  // hardware key without identities give a key count of 2, so the plural form is used.
  const phrase = (ofKeys: [string, string], ofIdentities: [string, string]) =>
    formatEntitiesCounts([
      { count: keys.length, singular: ofKeys[0], plural: ofKeys[1] },
      { count: identities.length, singular: ofIdentities[0], plural: ofIdentities[1] },
    ]);
  // Keys and identities are added up here: one key and one identity make 2, and the closing text
  // says "them".
  const isSingle = keys.length + identities.length === 1;
  return (
    <ConfirmDialog
      title={`Remove ${phrase(["a key", "keys"], ["an identity", "identities"])}`}
      confirmButtonTitle="Remove"
      buttonColor="destructive"
      onOk={() => onOk?.()}
      onClose={onClose}
    >
      <RemovalContent>
        <p>
          You are going to remove {phrase(["this key", "these keys"], ["this identity", "these identities"])}:
        </p>
        <RemovalRows records={sshKeys} presenter={sshKeyPresenter} />
        <RemovalRows records={hardwareKeys} presenter={hardwareKeyPresenter} />
        <RemovalRows records={identities} presenter={identityPresenter} />
        <Typography variant="body2" color="secondary">
          Hosts that log in with {isSingle ? "it" : "them"} will stay, and ask for other credentials.
        </Typography>
      </RemovalContent>
    </ConfirmDialog>
  );
}

/** Names the keys and identities that are about to go; rejects with `UserCancelDialogueError` on a no. */
export const confirmKeychainRemoval = dialogPromisify.promisify(withStyleWrapper(Removal));
