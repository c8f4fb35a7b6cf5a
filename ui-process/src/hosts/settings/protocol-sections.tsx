/*
 * Decides which protocol cards a host or group shows in its settings, in which order, and whether
 * another protocol can be added. The edited record is the only source for what is present; local
 * state merely remembers the order of the cards and which of them were there on opening. Adding or
 * removing a protocol changes the record through the form, and the next render brings that state
 * into line.
 */
import { useState } from "react";
import { useDispatch } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { Button, Menu, MenuItem, PlusIcon, useContextMenu } from "../../kit/index.ts";
import { addProtocol, protocols, protocolTitles, type SettingsProtocol } from "./protocols.ts";
import { SSHConfigForm } from "./ssh-config-form.tsx";
import { TelnetConfigForm } from "./telnet-config-form.tsx";
import type { SectionProps } from "./use-section.ts";

export interface ProtocolSectionsProps extends Omit<SectionProps, "isNewProtocol"> {
  isOpenedFromEmptyScreen?: boolean;
}

const sections = { ssh: SSHConfigForm, telnet: TelnetConfigForm };

/** A card for each protocol that the record has settings for, and the button that adds a missing one. */
export function ProtocolSections({ isOpenedFromEmptyScreen, ...sectionProps }: ProtocolSectionsProps) {
  const { form, isOnHostsPage } = sectionProps;
  const record = form.editableEntity;
  // A protocol counts as present as soon as its config is truthy, so an empty object gives a card
  // and null gives none.
  const present = protocols.filter((protocol) => record[`${protocol}_config`]);
  const missing = protocols.filter((protocol) => !present.includes(protocol));

  // SSH comes first, unless it was removed and added again: a card appears where the add button was.
  const [history, setHistory] = useState({ present, order: [...protocols], opened: present });
  // State is set during rendering, so React renders again before anything is painted. The
  // comparison ends the loop, because the new state holds the current list.
  if (history.present.join() !== present.join()) {
    const removed = history.present.filter((protocol) => !present.includes(protocol));
    const remaining = (list: SettingsProtocol[]) => list.filter((protocol) => !removed.includes(protocol));
    // A removed protocol goes to the back and is no longer counted as opened. If SSH is removed
    // from ssh, telnet, the order becomes telnet, ssh; when it is added again nothing is removed,
    // so it appears second and as new.
    setHistory({
      present,
      order: [...remaining(history.order), ...removed],
      opened: remaining(history.opened),
    });
  }

  const isSavedGroup = record.entityName === "group" && record.local_id !== null;
  // Away from the hosts page, a group that already has a local_id can be given its first protocol
  // but not a second.
  const offersProtocol = !form.isDisabled && (isOnHostsPage || !isSavedGroup || present.length === 0);
  return (
    <>
      {history.order
        .filter((protocol) => present.includes(protocol))
        .map((protocol) => {
          const Section = sections[protocol];
          const isNew = !history.opened.includes(protocol) || (protocol === "ssh" && isOpenedFromEmptyScreen);
          return <Section key={protocol} {...sectionProps} isNewProtocol={Boolean(isNew)} />;
        })}
      {offersProtocol && missing.length > 0 && (
        <AddConfigButton missing={missing} onAdd={(protocol) => addProtocol(form, protocol)} />
      )}
    </>
  );
}

interface AddConfigButtonProps {
  missing: SettingsProtocol[];
  onAdd: (protocol: SettingsProtocol) => void;
}

function AddConfigButton({ missing, onAdd }: AddConfigButtonProps) {
  const dispatch = useDispatch();
  const menu = useContextMenu();
  // With two protocols, either one is missing and a click adds it, or both are and the menu opens.
  // That is why the menu can list all protocols without filtering.
  const only = missing.length === 1 ? missing[0] : undefined;
  const add = (protocol: SettingsProtocol) => {
    menu.closeMenu();
    onAdd(protocol);
    dispatch(analytics("newProtocolAdded", { type: protocolTitles[protocol] }));
  };
  return (
    <>
      <Button
        ref={menu.triggerRef}
        fullWidth
        size="large"
        leftIcon={<PlusIcon />}
        onClick={only ? () => add(only) : menu.openMenu}
      >
        Add {only ? protocolTitles[only] : "protocol"}
      </Button>
      <Menu open={menu.isOpened} onClose={menu.closeMenu} anchorEl={menu.triggerRef.current}>
        {protocols.map((protocol) => (
          <MenuItem key={protocol} onClick={() => add(protocol)}>
            {protocolTitles[protocol]}
          </MenuItem>
        ))}
      </Menu>
    </>
  );
}
