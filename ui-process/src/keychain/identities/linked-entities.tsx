/*
 * Lists the hosts and groups that belong to an identity, each with a button to unlink it or link
 * it again. The card itself just draws the rows it is given, so it serves both a choice not yet
 * saved and links already stored. For stored links the rows are derived from the hosts and groups
 * in the state: unlinking sends a request, and the row disappears when the state changes.
 */
import { useMemo } from "react";
import { useDispatch, useSelector } from "react-redux";
import { unlinkIdentity } from "#shared/actions/entities.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import type { Group } from "#shared/records/group.ts";
import { Host } from "#shared/records/host.ts";
import type { Identity } from "#shared/records/identity.ts";
import { groupPresenter, HostPresenter } from "#shared/records/presenters.ts";
import { allGroupsSelector, allHostsSelector } from "#shared/state/entity-selectors.ts";
import { editableVaultsSelector } from "#shared/state/vaults.ts";
import { canUpdate } from "#shared/vaults/permissions.ts";
import { failureNotice } from "../../base/snacks/failure-notice.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { FormSection } from "../../forms/index.ts";
import { UnlinkIcon } from "../../kit/icons/interface-icons.tsx";
import { defineStyles, IconButton, Item, List, Typography } from "../../kit/index.ts";
import { RelinkIcon } from "../keychain-icons.tsx";
import { referenceTo } from "./link-entries.ts";

type Owner = Host | Group;

/**
 * Rows are keyed by the entity's entityLocalPath, so a record must not appear twice in one list.
 */
interface LinkRow {
  entity: Owner;
  isLinked: boolean;
  /** Without it, the row has no button. */
  onToggle?: () => void;
}

/** An identity may serve thousands of hosts; nobody reads further, and its form must open at once. */
const MOST_ROWS = 200;

/**
 * The button is hidden by opacity and not removed, so the keyboard can still reach it, and focus
 * within the row reveals it. In an unlinked row everything but the button is faded, and the button
 * stays visible as the way back.
 */
const useStyles = defineStyles<void, "button">()((_theme, _parameters, classes) => ({
  list: { margin: "0 -10px -5px" },
  row: { [`&:hover .${classes.button}, &:focus-within .${classes.button}`]: { opacity: 1 } },
  unlinked: { "& > :not(button)": { opacity: 0.4 }, [`& .${classes.button}`]: { opacity: 1 } },
  button: { flexShrink: 0, marginLeft: "auto", opacity: 0 },
}));

/** The hosts and groups that log in with an identity, or are about to. */
export function LinkedToCard({ rows }: { rows: readonly LinkRow[] }) {
  const { classes, cx } = useStyles();
  const groups = useSelector(allGroupsSelector);
  // Comes after the hooks, which have to run on every render.
  if (rows.length === 0) return null;
  const describe = (entity: Owner) => {
    if (entity instanceof Host) {
      return {
        icon: HostPresenter.icon(entity),
        title: HostPresenter.label(entity),
        subtitle: HostPresenter.description(entity),
      };
    }
    // The description is taken from the stored group. A placeholder for an unsaved group has no
    // match there and is shown without a subtitle.
    const stored = groups.find(({ local_id }) => local_id === entity.local_id);
    return { icon: "group", title: entity.label, subtitle: stored && groupPresenter.description(stored) };
  };
  // With 250 rows, the first 200 are drawn, followed by "and 50 more". The rows beyond the limit
  // cannot be unlinked from here.
  return (
    <FormSection title="Linked to">
      <List aria-label="Linked to" className={classes.list}>
        {rows.slice(0, MOST_ROWS).map(({ entity, isLinked, onToggle }) => (
          <Item
            key={entity.entityLocalPath}
            {...describe(entity)}
            className={cx(classes.row, !isLinked && classes.unlinked)}
          >
            {onToggle && (
              <IconButton
                size="small"
                color="regularLight"
                aria-label={isLinked ? "Unlink" : "Link"}
                className={classes.button}
                onClick={onToggle}
              >
                {isLinked ? <UnlinkIcon /> : <RelinkIcon />}
              </IconButton>
            )}
          </Item>
        ))}
      </List>
      {rows.length > MOST_ROWS && (
        <Typography color="secondary">and {rows.length - MOST_ROWS} more</Typography>
      )}
    </FormSection>
  );
}

/** The groups and hosts whose settings refer to a stored identity. */
export function LinkedEntities({ identity }: { identity: Identity }) {
  const dispatch = useDispatch();
  const runner = useWorkflows();
  const hosts = useSelector(allHostsSelector);
  const groups = useSelector(allGroupsSelector);
  const editableVaults = useSelector(editableVaultsSelector);
  const { local_id } = identity;
  // Scans all groups and hosts, so the result is kept until one of the lists or the identity
  // changes.
  const linked = useMemo(() => {
    // One protocol is enough, and a record that uses the identity in both is still listed once.
    const usesIt = ({ ssh_config, telnet_config }: Owner) =>
      [ssh_config, telnet_config].some((settings) => settings?.identity?.local_id === local_id);
    // A new identity has no local_id yet. Comparing with null could match settings whose own
    // identity is unsaved too, so the list is empty in that case.
    return local_id === null ? [] : [...groups, ...hosts].filter(usesIt);
  }, [groups, hosts, local_id]);

  // Nothing is removed from the list here. After a failure the row is therefore still there, and a
  // notice tells why.
  const unlink = (entity: Owner) =>
    dispatchRequest(runner, unlinkIdentity, { entity: referenceTo(entity), identity }).catch(() =>
      dispatch(failureNotice("The identity could not be unlinked", "Please try again.")),
    );
  // The rows come from stored links, so they are all linked. A record in a vault the user may not
  // edit gets no button.
  const rows = linked.map((entity) => ({
    entity,
    isLinked: true,
    onToggle: canUpdate(entity, editableVaults) ? () => void unlink(entity) : undefined,
  }));
  return <LinkedToCard rows={rows} />;
}
