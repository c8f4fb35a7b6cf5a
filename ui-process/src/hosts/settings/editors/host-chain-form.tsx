/*
 * Edits a draft list of jump hosts that ends at the host or group being configured. The list is
 * drawn from the first hop down to the destination, and a picked host is put at its front, so the
 * chain grows backwards from the destination. Picking happens in a nested slider whose exclude
 * function depends on the current draft. The record changes only on save, which passes either a
 * chain or null to the parent.
 */
import { mdiArrowDown } from "@mdi/js";
import { Fragment, useCallback, useState } from "react";
import { useDispatch } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import type { Group } from "#shared/records/group.ts";
import { Host } from "#shared/records/host.ts";
import { HostReference } from "#shared/records/host-reference.ts";
import { LegacyHostChain } from "#shared/records/legacy-host-chain.ts";
import type { MergedSshConfig } from "#shared/records/merged-ssh-config.ts";
import { HostPresenter } from "#shared/records/presenters.ts";
import { redirectToHostChainingDoc } from "../../../base/desktop/external-links.ts";
import { EditorForm, FieldButton, FormSlider } from "../../../forms/index.ts";
import {
  Button,
  CloseIcon,
  createPathIcon,
  defineStyles,
  FormCard,
  InfoIcon,
  List,
  PickerItem,
  PlusIcon,
  Typography,
} from "../../../kit/index.ts";
import { SelectHostForm } from "../../forms/select-host-form.tsx";

const ArrowIcon = createPathIcon("ArrowIcon", mdiArrowDown);

const useStyles = defineStyles()({
  chain: { "&&": { gap: 8, marginTop: -12 } },
  arrow: { alignSelf: "center", color: "var(--text-secondary)" },
  entry: {
    "&&": { padding: 10, background: "var(--card-a)" },
    "& span": { whiteSpace: "normal" },
    "& button": { opacity: 0 },
    "&:hover button, & button:focus-visible": { opacity: 1 },
  },
});

interface HostChainFormProps {
  root: Host | Group;
  config: MergedSshConfig;
  /** Gets null for an empty chain, so that the record inherits its group's again. */
  onSubmit: (chain: LegacyHostChain | null) => void;
  onClose: () => void;
}

/** Edits the hosts through which a connection passes, in the order of connection. */
export function HostChainForm({ root, config, onSubmit, onClose }: HostChainFormProps) {
  const { classes } = useStyles();
  const dispatch = useDispatch();
  // Held in state so that its reference stays the same for the life of the form, because the save
  // button compares against it.
  const [initial] = useState(config.host_chain?.hosts_chain ?? []);
  // In order of connection. With A and B in the list, picking C gives C, A, B: the connection
  // reaches C first and goes from there to A, which is why the text above the button names the
  // first item as the target.
  const [items, setItems] = useState(initial);
  // Also guards the pick itself: a click in the host list that arrives after this turned false
  // adds nothing.
  const [isPicking, setPicking] = useState(false);
  const stopPicking = () => setPicking(false);
  const isHost = root instanceof Host;
  // Null for a group, which is no host and so has nothing of its own to exclude.
  const destinationId = isHost ? root.local_id : null;
  // Keeps the destination out of its own chain and a host from appearing twice. Removal and the
  // React keys both go by local_id, so a duplicate would be removed together with its twin. The
  // callback changes with the draft, so the picker gets a new function after each addition.
  const exclude = useCallback(
    ({ local_id }: Host) => local_id === destinationId || items.some((item) => item.local_id === local_id),
    [destinationId, items],
  );
  const pickHost = () => {
    dispatch(analytics("selectEntityScreenOpened", { entity: "Host" }));
    setPicking(true);
  };
  // The draft starts from config.host_chain, but the remaining fields of the saved chain come from
  // config.current. If that has no chain, the spread adds nothing and a new one is built from the
  // items alone.
  const save = () =>
    onSubmit(
      items.length > 0 ? new LegacyHostChain({ ...config.current?.host_chain, hosts_chain: items }) : null,
    );

  const hint = (
    <FieldButton name="About host chaining" onClick={redirectToHostChainingDoc}>
      <InfoIcon />
    </FieldButton>
  );
  // The save check compares references, not contents. Adding a host and removing it again leaves
  // an equal but new array, so saving stays possible; an untouched form cannot be saved.
  return (
    <EditorForm title="Edit Chain" hint={hint} canSave={items !== initial} onSave={save} onClose={onClose}>
      <FormCard>
        <Typography color="primary">
          {!isHost && items.length === 0 ? (
            <>
              Adding a host will create a connection to hosts inside of the <b>{root.label}</b> group
            </>
          ) : (
            <>
              Adding another host will create a connection to <b>{(items[0] ?? root).displayLabel}</b>
            </>
          )}
        </Typography>
        <Button fullWidth size="medium" color="accent" leftIcon={<PlusIcon />} onClick={pickHost}>
          Add a Host
        </Button>
      </FormCard>
      <List aria-label="Chain" className={classes.chain}>
        <ArrowIcon className={classes.arrow} />
        {items.map((item) => (
          <Fragment key={item.local_id}>
            <PickerItem
              disableHover
              className={classes.entry}
              icon={item.os_name || "unknown"}
              title={item.displayLabel}
            >
              <FieldButton
                name={`Remove ${item.displayLabel}`}
                onClick={() => setItems(items.filter(({ local_id }) => local_id !== item.local_id))}
              >
                <CloseIcon />
              </FieldButton>
            </PickerItem>
            <ArrowIcon className={classes.arrow} />
          </Fragment>
        ))}
        <PickerItem
          disableHover
          className={classes.entry}
          icon={isHost ? HostPresenter.icon(root) : "group"}
          title={root.displayLabel}
          subtitle={isHost ? undefined : "Any host from this group will use this chain"}
        />
      </List>
      <Button
        fullWidth
        size="large"
        color="destructive"
        disabled={items.length === 0}
        onClick={() => setItems([])}
      >
        Clear
      </Button>
      <FormSlider open={isPicking} onClose={stopPicking}>
        <SelectHostForm
          exclude={exclude}
          onClick={(host) => isPicking && setItems([new HostReference(host), ...items])}
          onClose={stopPicking}
        />
      </FormSlider>
    </EditorForm>
  );
}
