/*
 * Draws the members of a proposed group: the edited host first, without a button, then the others,
 * each with a button that unlinks it or takes the unlinking back. The set of unlinked hosts
 * belongs to the parent: rows read it and report clicks through `onToggleLink`, while the number
 * of rows shown is kept here.
 */
import { mdiUndo } from "@mdi/js";
import { useState } from "react";
import type { Host } from "#shared/records/host.ts";
import { HostPresenter } from "#shared/records/presenters.ts";
import { FieldButton, FormSection } from "../../forms/index.ts";
import { UnlinkIcon } from "../../kit/icons/interface-icons.tsx";
import { Button, createPathIcon, defineStyles, List, PickerItem } from "../../kit/index.ts";

const RevertIcon = createPathIcon("RevertIcon", mdiUndo);

/** Thousands of hosts can share a port, and rendering them all would stall the form. */
const PAGE_SIZE = 100;

/**
 * The row's button is made transparent rather than removed, so the keyboard can still reach it,
 * and focus makes it visible.
 */
const useStyles = defineStyles()({
  list: { marginInline: -10 },
  row: { "& button": { opacity: 0 }, "&:hover button, & button:focus-visible": { opacity: 1 } },
  unlinked: { "& > :not(button)": { opacity: 0.4, textDecoration: "line-through" } },
});

interface LinkedHostsProps {
  /** It always goes into the group. */
  currentHost: Host;
  /**
   * Must leave out `currentHost`, which would otherwise get a second row, with a button.
   */
  hosts: Host[];
  /**
   * Membership goes by object identity, so it has to hold the same objects as `hosts`.
   */
  unlinked: ReadonlySet<Host>;
  onToggleLink: (host: Host) => void;
}

/** The hosts that a suggested group takes in. The user can leave out any but the edited one. */
export function LinkedHosts({ currentHost, hosts, unlinked, onToggleLink }: LinkedHostsProps) {
  const { classes, cx } = useStyles();
  // Grows by a page per click: of 250 hosts 100 are shown, then 200, then all, while the button
  // offers 150, then 50, then goes away.
  const [shownCount, setShownCount] = useState(PAGE_SIZE);
  const describe = (host: Host) => ({
    icon: HostPresenter.icon(host),
    title: HostPresenter.label(host) || "Current entity",
    subtitle: HostPresenter.description(host),
  });
  return (
    <FormSection title="The group will contain:">
      <List className={classes.list}>
        <PickerItem disableHover {...describe(currentHost)} />
        {hosts.slice(0, shownCount).map((host) => (
          <PickerItem
            key={host.local_id}
            {...describe(host)}
            className={cx(classes.row, unlinked.has(host) && classes.unlinked)}
          >
            <FieldButton
              name={unlinked.has(host) ? "Revert unlink icon" : "Unlink host icon"}
              onClick={() => onToggleLink(host)}
            >
              {unlinked.has(host) ? <RevertIcon /> : <UnlinkIcon />}
            </FieldButton>
          </PickerItem>
        ))}
      </List>
      {hosts.length > shownCount && (
        <Button fullWidth size="medium" onClick={() => setShownCount(shownCount + PAGE_SIZE)}>
          Show more of the other {hosts.length - shownCount}
        </Button>
      )}
    </FormSection>
  );
}
