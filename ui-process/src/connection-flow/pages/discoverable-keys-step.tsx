/*
 * Lists the keys found on a security key and answers with the one that the user picks. The
 * selection is kept as a public key in the "discoverableKeys" step values, and the matching entry
 * is looked up again on each render. If the user wants the key saved, a job is handed to `saves`
 * before the answer is given, and that job later creates the keychain entry and ties it to the
 * host.
 */
import { useDispatch } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { setSshKey } from "#shared/actions/entities.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import type { DiscoverableKey } from "#shared/connecting/connection-delegate.ts";
import { SshKey } from "#shared/records/ssh-key.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { VellmarEntityIcon } from "../../kit/icons/vellmar-entity-icon.tsx";
import { Typography } from "../../kit/text/typography.tsx";
import { ContinueSplitButton, useSaveChoice } from "../controls/continue-split-button.tsx";
import { ListRow, SelectableList } from "../controls/selectable-list.tsx";
import { useContinueKey } from "../controls/use-continue-key.ts";
import type { FlowPageProps } from "../page-props.ts";
import { useHostCredentials } from "../use-host-credentials.ts";
import { useStepValues } from "../use-step-values.ts";
import { ActionBar, CloseButton, FlowPageLayout } from "./page-layout.tsx";

interface DiscoverableKeysStepProps extends FlowPageProps {
  skKeys: DiscoverableKey[];
  onSelectKey: (key: DiscoverableKey) => void;
}

/** Lets the user pick one of the keys on their security key. */
export function DiscoverableKeysStep({ skKeys, onSelectKey, ...props }: DiscoverableKeysStepProps) {
  const { connection, saves, isTabActive, onClose, isSaveToggleDisabled } = props;
  const dispatch = useDispatch();
  const runner = useWorkflows();
  const [{ selectedKey }, update] = useStepValues(connection.id, "discoverableKeys");
  const { store } = useHostCredentials(props);
  // Undefined when nothing is picked yet or when the stored public key isn't in the present list;
  // the continue key and button are then off.
  const selected = skKeys.find(({ publicKey }) => publicKey === selectedKey);

  const keep = async ({ label, publicKey, privateKey }: DiscoverableKey) => {
    // A key that came without its private part can't become a keychain entry, so the job ends here
    // without storing anything.
    if (!privateKey) return;
    const entity = new SshKey({ label, public_key: publicKey, private_key: privateKey });
    const context = { keySource: "Connection Flow", connectionID: connection.id, wizardID: connection.id };
    // Two steps in a fixed order: the request puts the key into the keychain, and only its result,
    // not the entity built above, is passed on to be stored with the host. If the request fails,
    // the host isn't touched.
    await store({ ssh_key: new SshKey(await dispatchRequest(runner, setSshKey, { entity, context })) });
  };
  const choice = useSaveChoice((isSaved) => {
    if (!selected) return;
    const ids = { connectionID: connection.id, wizardID: connection.id };
    dispatch(analytics("fido2SshKeysSelected", { source: "Connection Flow", ...ids }));
    // The disabled toggle is checked here as well, so a save setting that is still on has no
    // effect. `keep` is wrapped in a function, so nothing is created until the saves are carried
    // out.
    if (isSaved && !isSaveToggleDisabled) saves.add(connection.id, "credential", () => keep(selected));
    onSelectKey(selected);
  });
  // The key must be off without a selection, for there would be nothing to answer with.
  useContinueKey(isTabActive && selected !== undefined, choice.onClick);
  return (
    <FlowPageLayout title={skKeys.length > 0 && "Please select a key for authentication:"}>
      <SelectableList label="Keys" isTabActive={isTabActive}>
        {skKeys.map((key) => (
          <ListRow
            key={key.publicKey}
            selected={key === selected}
            onSelect={() => update({ selectedKey: key.publicKey })}
            onDoubleClick={() => onSelectKey(key)}
          >
            <VellmarEntityIcon icon="hardware_key" />
            <span style={{ minWidth: 0 }}>
              <Typography ellipsis bold color="primary" title={key.label}>
                {key.label || "Security key"}
              </Typography>
              <Typography ellipsis variant="body2" color="secondary" title={key.description ?? key.publicKey}>
                {key.description ?? key.publicKey}
              </Typography>
            </span>
          </ListRow>
        ))}
      </SelectableList>
      <ActionBar
        left={<CloseButton onClose={onClose} />}
        right={<ContinueSplitButton {...choice} ableToSave={!isSaveToggleDisabled} disabled={!selected} />}
      />
    </FlowPageLayout>
  );
}
