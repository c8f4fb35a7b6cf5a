/*
 * Lets the user choose among the keychain's SSH and hardware keys, or import or enter a key if
 * there is none. Picked, imported and entered keys all end in the same `answer` function, which
 * remembers the key, saves it if wanted, uses it and then reports the choice. New keys take one
 * step more: they are stored in the keychain first, and the stored record is what gets answered.
 * The list and the import page share the "chooseKey" step values, which hold the selected row and
 * whether the last file was invalid.
 */
import { useDispatch, useSelector } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { setSshKey } from "#shared/actions/entities.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import type { KeyChoice } from "#shared/connecting/connection-delegate.ts";
import { UserCancelDialogueError } from "#shared/errors.ts";
import { sshKeyPresenter } from "#shared/records/presenters.ts";
import { SshKey } from "#shared/records/ssh-key.ts";
import { saveCredentialsSelector } from "#shared/state/connection-flow.ts";
import { hardwareKeysSelector, sshKeysSelector } from "#shared/state/entity-selectors.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { KeyDrop } from "../../credentials/key-import/key-drop.tsx";
import { useKeyFileImport } from "../../credentials/key-import/use-key-file-import.ts";
import { defineStyles } from "../../kit/define-styles.ts";
import { VellmarEntityIcon } from "../../kit/icons/vellmar-entity-icon.tsx";
import { ErrorWarning } from "../../kit/layout/hint.tsx";
import { Typography } from "../../kit/text/typography.tsx";
import { inLowWindow } from "../compact.ts";
import { ContinueSplitButton, useSaveChoice } from "../controls/continue-split-button.tsx";
import { ListRow, SelectableList } from "../controls/selectable-list.tsx";
import { useContinueKey } from "../controls/use-continue-key.ts";
import { useFlowKeys } from "../controls/use-flow-keys.ts";
import type { FlowPageProps } from "../page-props.ts";
import { useHostCredentials } from "../use-host-credentials.ts";
import { useStepValues } from "../use-step-values.ts";
import { ActionBar, CloseButton, FlowButton, FlowPageLayout } from "./page-layout.tsx";

const useStyles = defineStyles()({
  texts: { flex: 1, minWidth: 0 },
  dropArea: { [inLowWindow]: { flexDirection: "row", minHeight: 0, padding: 12 } },
});

interface KeyChoiceStepProps extends FlowPageProps {
  onSelectKey: (choice: KeyChoice) => void;
  /**
   * Called when the user moves up past the top of this page, so that a page around it can take the
   * focus.
   */
  onKeyUpWhenNoItems?: () => void;
  /**
   * Gets the first row of the list, or the drop area when there is no list, and lets a page around
   * it move the focus there.
   */
  getRef?: (row: HTMLElement | null) => void;
}

/** The keychain's keys as rows, each with the answer that choosing it gives. */
function useKeyRows() {
  const sshKeys = useSelector(sshKeysSelector);
  const hardwareKeys = useSelector(hardwareKeysSelector);
  // The two kinds of keys come from separate collections, so their local ids may coincide. The
  // prefix keeps the rows apart: id 3 gives "key 3" and "hardware key 3". The row id is also what
  // is stored as the selection.
  return [
    ...sshKeys.map((item) => ({
      id: `key ${item.local_id}`,
      icon: sshKeyPresenter.icon(item),
      label: sshKeyPresenter.label(item) || sshKeyPresenter.placeholder(),
      description: sshKeyPresenter.description(item),
      choice: { type: "SSH", item } satisfies KeyChoice,
    })),
    ...hardwareKeys.map((item) => ({
      id: `hardware key ${item.local_id}`,
      icon: "sep_key",
      label: item.label,
      description: item.type,
      choice: { type: "SEP", item } satisfies KeyChoice,
    })),
  ];
}

/** Lets the user pick a key to log in with, or add a new one. */
export function KeyChoiceStep(props: KeyChoiceStepProps) {
  const rows = useKeyRows();
  // A key can be added for an unsaved host too; it then only goes to the keychain.
  const isLocked = props.isSaveToggleDisabled && props.connection.host.local_id !== null;
  // With no keys and a locked host the list is shown empty, since the import page would offer to
  // add a key. A host without a local id is never locked, so it gets the import page.
  return rows.length > 0 || isLocked ? (
    <KeyList {...props} rows={rows} isLocked={isLocked} />
  ) : (
    <NewKey {...props} />
  );
}

/** Uses a key for this attempt, and attaches it to the host if the user wants that. */
function useKeyAnswer(props: KeyChoiceStepProps) {
  const { connection, onSelectKey } = props;
  const [, rememberPicked] = useStepValues(connection.id, "pickedKey");
  const { canAttachIdentity, save, use } = useHostCredentials(props);
  const answer = (choice: KeyChoice, isSaved: boolean) => {
    const isHardwareKey = choice.type === "SEP";
    // A hardware key clears the remembered key, so that an SSH key picked earlier isn't taken for
    // the current one.
    rememberPicked({ key: isHardwareKey ? undefined : choice.item });
    // The two kinds go into different fields of the credentials, and just one of them is set.
    const credentials = isHardwareKey ? { hardware_key: choice.item } : { ssh_key: choice.item };
    if (isSaved) save(credentials);
    use(credentials);
    // Comes last, because it hands control back to the login; the key has to be in use for this
    // attempt by then.
    onSelectKey(choice);
  };
  return { canAttachIdentity, answer };
}

interface KeyListProps extends KeyChoiceStepProps {
  rows: ReturnType<typeof useKeyRows>;
  isLocked: boolean;
}

function KeyList({ rows, isLocked, ...props }: KeyListProps) {
  const { classes } = useStyles();
  const { connection, isTabActive, onClose, onKeyUpWhenNoItems, getRef, onCreateNewKey } = props;
  const [{ selectedKey }, update] = useStepValues(connection.id, "chooseKey");
  const { canAttachIdentity, answer } = useKeyAnswer(props);
  const addKey = useAddKey(props);
  // Undefined if the stored row is gone, for example because its key was deleted meanwhile.
  // Continuing is then disabled instead of using a key that no longer exists.
  const selected = rows.find(({ id }) => id === selectedKey);
  // The button and the continue key answer with the selected row. A double click answers with the
  // row it hits, under the same save setting, and so doesn't depend on the selection.
  const choice = useSaveChoice((isSaved) => selected && answer(selected.choice, isSaved));
  useContinueKey(isTabActive && selected !== undefined, choice.onClick);
  return (
    <FlowPageLayout>
      <SelectableList
        label="Keys"
        isTabActive={isTabActive}
        getFirstRef={getRef}
        onKeyUpWhenNoItems={() => {
          // Drops the selection as the focus leaves the list, which also turns the continue key
          // off until a row is selected again.
          update({ selectedKey: undefined });
          onKeyUpWhenNoItems?.();
        }}
      >
        {rows.map(({ id, icon, label, description, choice: key }) => (
          <ListRow
            key={id}
            selected={id === selectedKey}
            onSelect={() => update({ selectedKey: id })}
            onDoubleClick={() => answer(key, choice.shouldSave)}
          >
            <VellmarEntityIcon icon={icon} />
            <span className={classes.texts}>
              <Typography ellipsis bold color="primary">
                {label}
              </Typography>
              <Typography ellipsis variant="body2" color="secondary">
                {description}
              </Typography>
            </span>
          </ListRow>
        ))}
      </SelectableList>
      <ActionBar
        left={
          <>
            <CloseButton onClose={onClose} />
            {onCreateNewKey && (
              <FlowButton disabled={isLocked} onClick={addKey}>
                Add key
              </FlowButton>
            )}
          </>
        }
        right={<ContinueSplitButton {...choice} ableToSave={canAttachIdentity} disabled={!selected} />}
      />
    </FlowPageLayout>
  );
}

function NewKey(props: KeyChoiceStepProps) {
  const { classes } = useStyles();
  const { connection, isTabActive, onClose, onCreateNewKey, onKeyUpWhenNoItems, getRef } = props;
  const [{ invalidKey }] = useStepValues(connection.id, "chooseKey");
  const { dropKey, importKey } = useKeyImport(props);
  const addKey = useAddKey(props);
  // There is no list here to report the upward move, so the page watches for the arrow key itself.
  useFlowKeys(isTabActive, ({ key }) => key === "ArrowUp" && onKeyUpWhenNoItems?.());
  // With no key to continue with, the continue key starts the import, just as the accent button
  // does.
  useContinueKey(isTabActive, importKey);

  return (
    <FlowPageLayout text="You have no keys to select. Please import or paste a new key.">
      <KeyDrop ref={getRef} className={classes.dropArea} onClick={importKey} onDropFile={dropKey} />
      <ErrorWarning enter={Boolean(invalidKey)} errorMessage="The file has an incorrect format" />
      <ActionBar
        left={<CloseButton onClose={onClose} />}
        right={
          <>
            {onCreateNewKey && <FlowButton onClick={addKey}>Add key</FlowButton>}
            <FlowButton color="accent" onClick={importKey}>
              Import
            </FlowButton>
          </>
        }
      />
    </FlowPageLayout>
  );
}

/**
 * Covers both ways in, the dropped file and the file dialog. A file without a key only raises the
 * warning, and the user stays on the page to try again.
 */
function useKeyImport(props: KeyChoiceStepProps) {
  const keepKey = useKeepKey(props);
  const [, update] = useStepValues(props.connection.id, "chooseKey");
  return useKeyFileImport({
    importOrigin: "Import Key in Connection Flow",
    screen: "Connection Flow",
    onNoKey: () => update({ invalidKey: true }),
    async onKey(key) {
      // Cleared before the key is stored, so that an old warning doesn't stay up while the request
      // runs.
      update({ invalidKey: false });
      await keepKey(new SshKey(key), "Imported");
    },
  });
}

/** Saves a new key to the keychain and continues with it. */
function useKeepKey(props: KeyChoiceStepProps) {
  const dispatch = useDispatch();
  const runner = useWorkflows();
  // The pages that add a key have no row to confirm, so the save setting is read from the store
  // instead of coming from the split button.
  const isSaved = useSelector(saveCredentialsSelector);
  const { answer } = useKeyAnswer(props);
  return async (entity: SshKey, source: string) => {
    // The key enters the keychain at once, before the login is tried and whatever the save setting
    // says; that setting only covers attaching it to the host. If the request fails, nothing is
    // answered.
    const item = new SshKey(await dispatchRequest(runner, setSshKey, { entity }));
    dispatch(analytics("keychainItemCreated", { type: "SSH Key", source }));
    // A key that brings certificates is counted twice, once as a key and once as a certificate,
    // however many certificates there are.
    if (item.certificates.length > 0) {
      dispatch(analytics("keychainItemCreated", { type: "SSH Certificate", source }));
    }
    // Answers with the stored record, not with the entity passed in, so the host is tied to the
    // entry that the keychain now has.
    answer({ type: "SSH", item }, isSaved);
  };
}

function useAddKey(props: KeyChoiceStepProps): () => void {
  const dispatch = useDispatch();
  const keepKey = useKeepKey(props);
  return () => {
    dispatch(analytics("newKeyButtonPressed", { location: "Connection Flow" }));
    // Without a form for new keys the whole chain is skipped. The handler returns no promise, so
    // the catch at the end has to cover both the form and the storing of the key.
    props
      .onCreateNewKey?.()
      .then((key) => keepKey(key, "Pasted"))
      .catch(UserCancelDialogueError.swallow);
  };
}
