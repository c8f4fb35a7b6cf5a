/*
 * Wraps the host's cards in a panel that saves by itself and adds a menu, a vault choice and a
 * Connect button. Commands that act on the host wait for form.isSaved. Connecting has three ways
 * in, the menu, the button and the Enter key, and all end in the same connect function. For Enter,
 * the press is recorded in a ref on its way down and judged on release.
 */
import { type KeyboardEvent, useRef, useState } from "react";
import { useDispatch } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import type { Host } from "#shared/records/host.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { type EntityForm, EntityFormPanel } from "../../forms/index.ts";
import { Button, CopyIcon, defineStyles, type MenuItemRecord, TrashIcon } from "../../kit/index.ts";
import { useCollaborateItem } from "../../team/use-collaborate-item.tsx";
import { removeHostsAndGroups, requestDuplicates } from "../host-commands.ts";
import { addProtocolItems } from "./add-protocol-items.tsx";
import type { BodyOptions } from "./edited-record.ts";
import { ConnectIcon } from "./form-icons.ts";
import { changeHostVault } from "./form-rules.ts";
import { HostFormContent } from "./host-form-content.tsx";

/**
 * Names of the inputs in which Enter connects. In others, such as the label, it does not.
 */
const connectFields = new Set(["address", "port", "username", "password"]);

/**
 * The wrapper exists for its key handlers alone, and with this it makes no box of its own that
 * could disturb the layout.
 */
const useStyles = defineStyles()({ keys: { display: "contents" } });

export interface HostFormPanelProps extends BodyOptions {
  form: EntityForm<Host>;
  connectToHost: (host: Host) => void;
  connectLabel?: string;
  isOpenedFromEmptyScreen?: boolean;
  onClose: () => unknown;
}

/** A host's form that saves by itself, with its menu and its Connect button. */
export function HostFormPanel({
  form,
  connectToHost,
  connectLabel = "Connect",
  onClose,
  ...options
}: HostFormPanelProps) {
  const { classes } = useStyles();
  const dispatch = useDispatch();
  const runner = useWorkflows();
  const collaborateItem = useCollaborateItem();
  const host = form.editableEntity;
  // Unsaved input blocks the menu's commands and Enter; only a mouse press on the Connect button
  // may pass.
  const disabled = !form.isSaved;
  const connect = () => connectToHost(host);
  // A press on the button ends the typing of a tag, which is saved only then. The press must count all the same.
  const [isHeldDown, setHeldDown] = useState(false);

  // An Enter that was pressed elsewhere, or that chose a suggestion, must not connect when it is released here.
  const pressed = useRef<KeyboardEvent>(undefined);
  const connectOnEnter = ({ key, target }: KeyboardEvent) => {
    if (key !== "Enter") return;
    const press = pressed.current;
    // Each release of Enter uses up the recorded press, so a later release cannot count it again.
    pressed.current = undefined;
    // The release must come from the element that got the press. Whether a suggestion list
    // prevented the press is known by now, because its handlers have run in between.
    if (disabled || press?.target !== target || press.nativeEvent.defaultPrevented) return;
    const field = target as HTMLInputElement;
    // A slider's fields can bear the same names, such as username, but Enter there must not
    // connect the host underneath.
    if (connectFields.has(field.name) && !field.closest("[data-right-slider]")) connect();
  };

  const menuItems: MenuItemRecord[] = [
    { name: "Connect", icon: <ConnectIcon />, disabled, handler: connect },
    ...addProtocolItems(form),
    {
      ...collaborateItem({ entitiesToShare: { hosts: [host] }, entryPointForAnalytics: "Edit Host" }),
      disabled,
    },
    {
      name: "Duplicate",
      icon: <CopyIcon />,
      visible: !form.isDisabled,
      disabled,
      handler: () => {
        void requestDuplicates(runner, [host]);
        dispatch(analytics("duplicateButtonPressed", { entity: "Host", onScreen: "Edit Host" }));
      },
    },
    {
      name: "Remove",
      icon: <TrashIcon />,
      visible: !form.isDisabled,
      disabled,
      // The panel's onClose is handed over with the command instead of being called here.
      handler: () => void removeHostsAndGroups(runner, { hosts: [host], groups: [] }, onClose),
    },
  ];
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only handles keys that come from its fields
    <div
      className={classes.keys}
      onKeyDownCapture={(event) => {
        // The capture phase comes before the fields' own handlers, so a press is recorded even if
        // one of them stops it from bubbling.
        if (event.key === "Enter") pressed.current = event;
      }}
      onKeyUp={connectOnEnter}
    >
      <EntityFormPanel
        form={form}
        title={host.local_id === null ? "New Host" : "Host Details"}
        menuItems={menuItems}
        onMenuOpen={() =>
          dispatch(analytics("contextMenuOpened", { onScreen: "Edit Host", openedVia: "Three Dots Button" }))
        }
        onChangeVault={(target) => changeHostVault(form, target)}
        onClose={onClose}
        footer={
          <Button
            color="accent"
            size="large"
            disabled={disabled && !isHeldDown}
            onMouseDown={() => setHeldDown(true)}
            onMouseLeave={() => setHeldDown(false)}
            onClick={() => {
              // From here the button follows the saved state again.
              setHeldDown(false);
              connect();
            }}
          >
            {connectLabel}
          </Button>
        }
      >
        <HostFormContent form={form} {...options} />
      </EntityFormPanel>
    </div>
  );
}
