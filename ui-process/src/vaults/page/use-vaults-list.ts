/*
 * Keeps the open vault's id and the user's edits, and derives the rest from them and the store on
 * each render: the vault, the draft with the edits applied, and the list as the page shows it.
 * Submitting checks the draft and sends an event to the flow, which selects the saved vault when
 * it is done. Closing takes two steps: handleCloseStart slides the panel out, and handleCloseEnd
 * then clears the selection.
 */
import { useEffect, useMemo, useRef, useState } from "react";
import { useDispatch, useSelector } from "react-redux";
import { setSelectIdFromOutside } from "#shared/actions/vaults.ts";
import { toYesOrNo } from "#shared/analytics/flags.ts";
import { UserCancelDialogueError } from "#shared/errors.ts";
import { NEW_VAULT_ID } from "#shared/records/vault.ts";
import { userFullNameSelector, userIdSelector, usernameSelector } from "#shared/state/user.ts";
import { allVaultsSelector } from "#shared/state/vaults.ts";
import { openVaultRemotelyByIdSelector } from "#shared/state/vaults-management.ts";
import type { VaultWithMembers } from "#shared/vaults/permissions.ts";
import {
  extractVisibleVaultMembers,
  isNewVaultWithMembers,
  type VaultMember,
} from "#shared/vaults/vault-record.ts";
import { requestConfirmDialog } from "../../base/dialogs/promised-dialogs.ts";
import { useVaultLifecycle } from "./use-vault-lifecycle.ts";
import { applyEdits, differsFrom, getNameError, newVaultDraft, type VaultEdits } from "./vault-draft.ts";
import { vaultEvent } from "./vault-events.ts";

const discardQuestion = {
  title: "Discard changes?",
  text: "You have unsaved changes. Are you sure you want to discard them?",
  confirmButtonTitle: "Discard",
  cancelButtonTitle: "Keep editing",
  isCancelFocused: true,
  buttonColor: "destructive",
} as const;

/** The state of the Vaults page: which vault is open, what the user has changed in it, and how it is saved. */
export function useVaultsList() {
  const dispatch = useDispatch();
  const vaults = useSelector(allVaultsSelector);
  const user_id = useSelector(userIdSelector) ?? 0;
  const [email, full_name] = [useSelector(usernameSelector), useSelector(userFullNameSelector)];
  // Stays the same object while the three values do, and so does the new-vault draft built from
  // it.
  const user = useMemo(() => ({ user_id, email, full_name }), [user_id, email, full_name]);
  const newVault = useMemo(() => newVaultDraft(user), [user]);
  const [sliderOpen, setSliderOpen] = useState(false);
  // Undefined means that no vault is open. Null can be the id of a vault, so compare with
  // undefined and do not test for a falsy value.
  const [selectedVaultId, setSelectedVaultId] = useState<number | null>();
  const [edits, setEdits] = useState<VaultEdits>({});
  // A ref changes at once, so a second attempt to close cannot bring up a second question before
  // the next render.
  const isConfirming = useRef(false);
  const vaultNameInputRef = useRef<HTMLInputElement>(null);

  const listed = [...vaults, newVault].find(({ id }) => id === selectedVaultId);
  // A vault leaves the list before the answer to its deletion comes, and the panel still has to slide out.
  const lastListed = useRef(listed);
  // Follows the listed vault and empties when the selection is cleared. In between, when a
  // selected vault is no longer listed, the last known one stays.
  if (listed || selectedVaultId === undefined) lastListed.current = listed;
  const vault = lastListed.current;
  const isEditable = (["editName", "editMembersList", "updateMembersRoles"] as const).some((right) =>
    vault?.permissions.has(right),
  );
  // Without any of the three rights the edits are ignored and the vault shows as stored.
  const draft = vault && applyEdits(vault, isEditable ? edits : {});

  // Edits belong to the vault that was open, so each change of selection drops them.
  const select = (id: number | null | undefined) => {
    setSelectedVaultId(id);
    setEdits({});
    setSliderOpen(id !== undefined);
  };
  // Leaves the selection and the edits in place, so that the panel has something to show while it
  // slides out.
  const close = () => setSliderOpen(false);
  const flow = useVaultLifecycle({
    vault,
    draft,
    // After a creation this moves the selection from the placeholder id to the real one. Without a
    // saved vault the panel closes.
    onSaved: (saved) => (saved ? select(saved.id) : close()),
    onDismiss: close,
  });
  const { isPending } = flow;
  const isDeleted = flow.state.matches({ deleting: "success" });
  // Compared with the listed vault, not the remembered one, so a vault that is gone has no unsaved
  // changes.
  const isDirty = Boolean(sliderOpen && listed && draft && !isPending && differsFrom(draft, listed));
  // Not checked during a save, when the list may already hold the created vault under the draft's
  // own name.
  const nameError = draft && !isPending ? getNameError(draft, vaults) : undefined;

  // The open vault vanished without a save or deletion from this page, so the panel closes by
  // itself.
  const isLost = selectedVaultId !== undefined && !listed && !isPending && !isDeleted;
  useEffect(() => {
    if (isLost) close();
  }, [isLost]);

  function handleVaultClick(clicked: VaultWithMembers): void {
    const numberOfParticipants = clicked.members.length;
    const isDefaultVault = toYesOrNo(clicked.isDefault);
    dispatch(vaultEvent("editVaultScreenOpened", clicked, { isDefaultVault, numberOfParticipants }));
    // A click during a save, or on the vault that is already open, is reported above but must not
    // throw away the edits.
    if (isPending || (sliderOpen && clicked.id === selectedVaultId)) return;
    // Clears the result of the last save, which would otherwise show on the next vault's button.
    flow.send({ type: "RESET" });
    select(clicked.id);
  }

  async function handleCloseStart(): Promise<void> {
    if (isPending || isConfirming.current) return;
    if (!isDirty) return close();
    isConfirming.current = true;
    // Cancelling rejects the promise, so close is skipped and the edits stay.
    await requestConfirmDialog(discardQuestion).then(close, UserCancelDialogueError.swallow);
    isConfirming.current = false;
  }

  function handleCloseEnd(): void {
    // While a request runs, the vault and the draft must stay for save and remove to read.
    if (isPending) return;
    select(undefined);
    flow.send({ type: "CLOSE" });
  }

  function handleSubmit(): void {
    // An untouched field shows no message, until the user tries to save.
    if (draft && nameError) setEdits({ ...edits, name: draft.name });
    // Checked here too, since Enter in the name field gets past the disabled button.
    if (!draft || nameError || !isDirty) return;
    dispatch(vaultEvent("saveVaultButtonPressed", draft, { numberOfParticipants: draft.members.length }));
    flow.send({ type: isNewVaultWithMembers(draft) ? "CREATE" : "UPDATE" });
  }

  function edit(changes: VaultEdits): void {
    // The button still reads "Changes saved", and would not save.
    if (flow.state.matches({ saving: "updateSuccess" })) flow.send({ type: "RESET" });
    // Merged, so that changing the members keeps a name typed before, and the other way round.
    setEdits({ ...edits, ...changes });
  }

  const isRequested = useSelector(openVaultRemotelyByIdSelector) !== undefined;
  useEffect(() => {
    if (!isRequested) return;
    // Unsaved edits bring up the question first; otherwise the draft of a new vault opens,
    // whatever id was requested.
    if (isDirty) void handleCloseStart();
    else handleVaultClick(newVault);
    // Clears the request, so that the next one changes isRequested again and runs this effect.
    dispatch(setSelectIdFromOutside(undefined));
  }, [isRequested]);

  const shown = sliderOpen ? draft : undefined;
  // A created vault is listed a moment before the answer comes.
  const isCreated = isPending && vaults.some(({ name }) => name === shown?.name.trim());
  // The open vault appears with its edits: with A and B stored and B renamed to C, the list shows
  // A and C. A new draft is added at the end until its stored vault is listed.
  const presentedVaults = [
    ...vaults.map((each) => (each.id === shown?.id ? shown : each)),
    ...(shown?.id === NEW_VAULT_ID && !isCreated ? [shown] : []),
  ];

  // isValid can be false while form.nameError is undefined: the button is off, but the message
  // waits for an edit of the name or a submit.
  return {
    user,
    presentedVaults,
    sliderOpen,
    vault,
    draft,
    flow,
    form: {
      isEditable,
      isDirty,
      isValid: nameError === undefined,
      nameError: edits.name === undefined ? undefined : nameError,
      setName: (name: string) => edit({ name }),
      // The list before comes from the stored vault, not the draft, so a series of edits keeps the
      // same starting point.
      setMembers: (after: readonly VaultMember[]) =>
        edit({ members: { before: extractVisibleVaultMembers(vault), after } }),
    },
    vaultNameInputRef,
    openNewVault: () => handleVaultClick(newVault),
    handleVaultClick,
    handleCloseStart,
    handleCloseEnd,
    handleSubmit,
  };
}

export type VaultsController = ReturnType<typeof useVaultsList>;
