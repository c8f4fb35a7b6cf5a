/*
 * Turns one typed line into a host record that belongs to the vault the caller names. On submit
 * the line is parsed as SSH and placed in that vault. A line without an address goes straight to
 * onEditHost unsaved, while one with an address is stored first and handed on as it came back from
 * the save. A failed save ends the run early, so the form stays as it was with its text.
 */
import { type RefObject, useEffect, useRef, useState } from "react";
import { useSelector, useStore } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { saveHost } from "#shared/actions/entities.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import { parseQuickConnectHost } from "#shared/connecting/quick-connect.ts";
import { Host } from "#shared/records/host.ts";
import type { VaultConfig } from "#shared/records/vault.ts";
import { hasOpenedDialogsSelector } from "#shared/state/dialogs.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { isUserAuthorizedSelector } from "#shared/state/user.ts";
import { applyChangeVault } from "#shared/vaults/credentials-placement.ts";
import { noticingFailure } from "../../base/snacks/failure-notice.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { windowId } from "../../base/window/window-identity.ts";
import { Button, defineStyles, Form, InputField } from "../../kit/index.ts";
import { showVaultOf } from "../../vaults/index.ts";
import { offerFocus } from "./offer-focus.ts";

interface CreateHostFromAddressProps {
  /** Gets the stored host, or one that is not stored when the field named no address. */
  onEditHost(host: Host): void;
  targetVault: VaultConfig;
  inputRef?: RefObject<HTMLInputElement | null>;
}

const useStyles = defineStyles()({
  form: {
    gap: 10,
    width: "100%",
    height: "auto",
    padding: 15,
    borderRadius: "var(--corner-radius-large-increased)",
    background: "var(--entity-item-background)",
  },
});

/** The form that makes a host from an address, or from a line such as "ssh user@address -p 2222". */
export function CreateHostFromAddress({ onEditHost, targetVault, inputRef }: CreateHostFromAddressProps) {
  const { classes } = useStyles();
  const store = useStore<RootState>();
  const runner = useWorkflows();
  const [hostAddress, setHostAddress] = useState("");
  const [isSaving, setSaving] = useState(false);
  const ownRef = useRef<HTMLInputElement>(null);
  // The focus effect needs a ref even when the caller passes none.
  const input = inputRef ?? ownRef;

  const isSignedIn = useSelector(isUserAuthorizedSelector);
  const hasDialogs = useSelector((state: RootState) => hasOpenedDialogsSelector(state, windowId()));
  // Sign-in is not read inside. It is a dependency so that the field is offered the focus again
  // when that changes, just as when the last dialog closes.
  useEffect(() => {
    if (!hasDialogs) offerFocus(input.current);
  }, [isSignedIn, hasDialogs]);

  const submit = async () => {
    // Without this, a second submit during a pending save would store the same line twice.
    if (isSaving) return;
    store.dispatch(analytics("newHostButtonPressed", { origin: "Hosts Empty Screen" }));
    const parsed = parseQuickConnectHost(hostAddress, { parseAsSsh: true });
    // The vault fields are spread last, so they win over fields of the same name from the parser.
    const host = new Host({ ...parsed, ...applyChangeVault(parsed, targetVault) });
    // For example, "ssh" alone names no address. It leaves before the saving state is set, and its
    // SSH settings are replaced by empty ones.
    if (!host.address) return onEditHost(new Host({ ...host, ssh_config: {} }));

    showVaultOf(store, host);
    setSaving(true);
    const request = dispatchRequest(runner, saveHost, { host });
    const saved = await noticingFailure(runner, "The host was not saved", request);
    // Comes before the check of the result, so that the form can be submitted again after a
    // failure.
    setSaving(false);
    if (!saved) return;
    store.dispatch(analytics("newHostCreated", { origin: "Hosts Empty Screen" }));
    // Passes on the record that the save returned rather than the one built above, which was made
    // before storing.
    onEditHost(new Host(saved));
  };

  return (
    <Form className={classes.form} aria-label="Create host" onSubmit={submit}>
      <InputField
        fullWidth
        name="hostAddress"
        placeholder="Type IP or Hostname"
        inputRef={input}
        slotProps={{ htmlInput: { spellCheck: false } }}
        value={hostAddress}
        onChange={({ target }) => setHostAddress(target.value)}
      />
      <Button type="submit" color="accent" fullWidth progress={isSaving}>
        Continue
      </Button>
    </Form>
  );
}
