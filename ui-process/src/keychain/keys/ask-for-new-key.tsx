/*
 * Puts the small new-key form into a dialog of limited size and hands it to `dialogPromisify`, so
 * that a waiting connection can ask for a key. The host is provided as the surrounding entity,
 * from which the form takes the vault of the new key.
 */
import type { Host } from "#shared/records/host.ts";
import type { SshKey } from "#shared/records/ssh-key.ts";
import { dialogPromisify } from "../../base/dialogs/dialog-promisify.tsx";
import { useLocalEntityForm } from "../../forms/index.ts";
import { defineStyles, InsideEntityProvider } from "../../kit/index.ts";
import { KeySubForm } from "./key-sub-form.tsx";

interface NewKeyDialogProps {
  host: Host;
  onOk?: (key: SshKey) => void;
  onClose: () => void;
}

const useStyles = defineStyles()({
  card: {
    width: 420,
    maxWidth: "calc(100vw - 40px)",
    height: 500,
    maxHeight: "calc(100vh - 40px)",
    overflow: "hidden",
    borderRadius: "var(--corner-radius-large)",
    background: "var(--main-form-bg)",
  },
});

/**
 * `useLocalEntityForm` replaces the hook that would store the key on "Save", so `onOk` receives a
 * key that its caller still has to store. Going back or pressing Escape calls `onClose` without a
 * key.
 */
function NewKeyDialog({ host, onOk, onClose }: NewKeyDialogProps) {
  return (
    <div className={useStyles().classes.card}>
      <InsideEntityProvider value={host}>
        <KeySubForm
          displayPublicKeyField={false}
          displayImportSection={false}
          useSaveFormHook={useLocalEntityForm}
          onKeyCreated={(key) => onOk?.(key)}
          onClose={onClose}
        />
      </InsideEntityProvider>
    </div>
  );
}

/** Asks for a key for a waiting connection, which stores it itself. */
export const askForNewKey = dialogPromisify.promisify(NewKeyDialog);
