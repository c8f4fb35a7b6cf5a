import { type ReactNode, useMemo } from "react";
import { useSelector } from "react-redux";
import type { Host } from "#shared/records/host.ts";
import {
  type EntityPresenter,
  groupPresenter,
  HostPresenter,
  PortForwardingRulePresenter,
} from "#shared/records/presenters.ts";
import {
  allHostsSelector,
  groupsByGroupsSelector,
  hostsByHostsSelector,
  portForwardingRulesSelector,
} from "#shared/state/entity-selectors.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { dialogPromisify } from "../../base/dialogs/dialog-promisify.tsx";
import {
  ConfirmDialog,
  defineStyles,
  formatEntitiesCounts,
  Item,
  List,
  withStyleWrapper,
} from "../../kit/index.ts";

type Stored = { local_id: number | null };

interface RemovalProps {
  groups: readonly Stored[];
  hosts: readonly Stored[];
  onOk?: () => void;
  onClose: () => void;
}

/** A group may hold thousands of hosts; nobody reads further, and the dialog must open at once. */
const MOST_ROWS = 200;

const useStyles = defineStyles()({
  content: { display: "flex", flexDirection: "column", gap: 10, maxHeight: 390, overflowY: "auto" },
});

export function RemovalContent({ children }: { children: ReactNode }) {
  return <div className={useStyles().classes.content}>{children}</div>;
}

const count = (length: number, singular: string, plural: string) => ({ count: length, singular, plural });

/** The records that a question about a removal names. */
export function RemovalRows<Entity extends Stored>(props: {
  records: Entity[];
  presenter: EntityPresenter<Entity>;
}) {
  const { records, presenter } = props;
  if (records.length === 0) return null;
  return (
    <List>
      {records.slice(0, MOST_ROWS).map((record) => (
        <Item
          key={record.local_id}
          disableHover
          icon={presenter.icon(record)}
          title={presenter.label(record)}
          subtitle={presenter.description(record)}
        />
      ))}
      {records.length > MOST_ROWS && <li>and {records.length - MOST_ROWS} more</li>}
    </List>
  );
}

function Removal({ onOk, onClose, ...given }: RemovalProps) {
  const groups = useSelector((state: RootState) => groupsByGroupsSelector(state, given.groups));
  const named = useMemo(
    () => [...given.hosts, ...groups.flatMap(({ children_hosts }) => children_hosts)],
    [given.hosts, groups],
  );
  const hosts = useSelector((state: RootState) => hostsByHostsSelector(state, named));
  const allRules = useSelector(portForwardingRulesSelector);
  const allHosts = useSelector(allHostsSelector);
  // Port forwardings go with their host, and jump hosts leave the chains of others.
  const { rules, hostsBehind } = useMemo(() => {
    const removed = new Set(hosts.map(({ local_id }) => local_id));
    const leadsThroughRemoved = (host: Host) =>
      host.getMergedSshConfig().host_chain?.hosts_chain.some(({ local_id }) => removed.has(local_id));
    return {
      rules: allRules.filter(({ host }) => removed.has(host.local_id)),
      hostsBehind: allHosts.filter((host) => !removed.has(host.local_id) && leadsThroughRemoved(host)),
    };
  }, [allRules, allHosts, hosts]);
  const theseRules = formatEntitiesCounts([
    count(rules.length, "this port forwarding", "these port forwardings"),
  ]);
  const what = [count(groups.length, "a group", "groups"), count(hosts.length, "a host", "hosts")];
  const theseGroups = formatEntitiesCounts([count(groups.length, "this group", "these groups")]);
  const theseHosts = formatEntitiesCounts([count(hosts.length, "this host", "these hosts")]);
  const theyLose =
    hostsBehind.length === 1 ? "1 host stays, but loses" : `${hostsBehind.length} hosts stay, but lose`;
  return (
    <ConfirmDialog
      title={`Remove ${formatEntitiesCounts(what)}`}
      confirmButtonTitle="Remove"
      buttonColor="destructive"
      onOk={() => (onOk ?? onClose)()}
      onClose={onClose}
    >
      <RemovalContent>
        <p>You are going to remove {theseGroups || theseHosts}:</p>
        <RemovalRows records={groups} presenter={groupPresenter} />
        {theseGroups && theseHosts && <p>And {theseHosts}:</p>}
        <RemovalRows records={hosts} presenter={HostPresenter} />
        {theseRules && <p>And {theseRules}:</p>}
        <RemovalRows records={rules} presenter={PortForwardingRulePresenter} />
        {hostsBehind.length > 0 && <p>{theyLose} a jump host:</p>}
        <RemovalRows records={hostsBehind} presenter={HostPresenter} />
      </RemovalContent>
    </ConfirmDialog>
  );
}

/** Lists the groups and hosts that are about to be removed; rejects with `UserCancelDialogueError` on a no. */
export const EntitiesRemovalDialog = dialogPromisify.promisify(withStyleWrapper(Removal));
