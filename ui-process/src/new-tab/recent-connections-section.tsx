import { formatDistanceToNowStrict } from "date-fns/formatDistanceToNowStrict";
import { useRef } from "react";
import { useStore } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { Connection, type ConnectionProtocol } from "#shared/connecting/connection.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { WorkspaceTemplate } from "#shared/workspaces/workspace-template.ts";
import { WorkspaceTerminal } from "#shared/workspaces/workspace-terminal.ts";
import { Button } from "../kit/buttons/button.tsx";
import { enterHosts } from "../sessions/connection-actions.ts";
import { ConnectionIcon } from "../tabs/items/connection-status-icon.tsx";
import { selectNewTabPosition } from "../tabs/new-tab-position.ts";
import { useWorkspaceTemplateActions } from "../workspaces/use-workspace-template-actions.ts";
import { emptySelection } from "./list-selection.ts";
import {
  NewTabSection,
  pickByIds,
  type SubmitReason,
  useRowTextClasses,
  useSectionSelection,
} from "./new-tab-section.tsx";
import type { RecentConnection } from "./recent-connections.ts";

interface RecentConnectionsSectionProps {
  connections: readonly RecentConnection[];
  onScreen: boolean;
  /** A template without a name is on its way to the store. */
  onDraftCreated: () => void;
}

export function RecentConnectionsSection({
  connections,
  onScreen,
  onDraftCreated,
}: RecentConnectionsSectionProps) {
  const texts = useRowTextClasses();
  const store = useStore<RootState>();
  const { createNewWorkspaceTemplate } = useWorkspaceTemplateActions();
  const [selection, setSelection] = useSectionSelection(onScreen);
  const list = useRef<HTMLDivElement>(null);
  const selected = pickByIds(connections, selection.ids);

  const restore = (chosen: RecentConnection[], restoredBy: SubmitReason) => {
    store.dispatch(
      analytics("restoreConnectionsButtonPressed", { numberOfConnections: chosen.length, restoredBy }),
    );
    const entries = chosen.map(({ host, protocol }) => ({
      connection: new Connection({ host, protocol: protocol as ConnectionProtocol | null }),
      connectionOrigin: "Recent Connections",
    }));
    store.dispatch(enterHosts(entries, { targetTabPosition: selectNewTabPosition(store.getState()) }));
  };

  const createWorkspace = () => {
    const workspaceTerminals = connections
      .filter((each) => selected.includes(each))
      .map(WorkspaceTerminal.createFromHistory);
    store.dispatch(
      analytics("createWorkspaceButtonPressed", { numberOfConnections: workspaceTerminals.length }),
    );
    createNewWorkspaceTemplate(new WorkspaceTemplate({ label: "", workspaceTerminals }));
    // At once, or a double click would make two.
    setSelection(emptySelection);
    onDraftCreated();
  };

  return (
    <NewTabSection
      title="Recent connections"
      items={connections}
      selection={selection}
      onSelect={setSelection}
      onSubmit={restore}
      listRef={list}
      actions={
        <>
          <Button size="small" color="regular" disabled={selected.length === 0} onClick={createWorkspace}>
            Create a workspace
          </Button>
          <Button
            size="small"
            color="accent"
            disabled={selected.length === 0}
            onClick={() => {
              setSelection(emptySelection);
              restore(selected, "Enter");
            }}
          >
            Restore
          </Button>
        </>
      }
    >
      {({ host, protocol, connected_at }) => (
        <>
          <ConnectionIcon iconType={host.os_name} />
          <span className={texts.label}>{host.displayLabel}</span>
          <span className={texts.detail}>
            {[protocol, connected_at && formatDistanceToNowStrict(connected_at, { addSuffix: true })]
              .filter(Boolean)
              .join(", ")}
          </span>
        </>
      )}
    </NewTabSection>
  );
}
