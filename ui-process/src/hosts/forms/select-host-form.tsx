import { useRef, useState } from "react";
import { useDispatch } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { Host } from "#shared/records/host.ts";
import type { Placed } from "#shared/vaults/vault-record.ts";
import { FormSlider, FormStage, SelectEntityForm, useEntitySelector } from "../../forms/index.ts";
import { HostsIcon, useMaybeInsideEntity } from "../../kit/index.ts";
import { getDefaultHostFilter, Tags } from "../../lists/index.ts";
import { SelectHostList, type SelectHostListHandle } from "../grid/select-host-list.tsx";
import { HostSubForm } from "./host-sub-form.tsx";

interface SelectHostFormProps {
  /** True for the hosts that are not to be offered. */
  exclude?: (host: Host) => boolean;
  /** Lists every vault, not only that of the surrounding record. */
  allVaults?: boolean;
  onClick: (host: Host) => void;
  onClose: () => void;
}

const description = (
  <>
    Save your connection details as hosts <br />
    to connect in one click.
  </>
);

/** Picks a stored host, or makes one. */
export function SelectHostForm({ exclude, allVaults, onClick, onClose }: SelectHostFormProps) {
  const dispatch = useDispatch();
  const owner = useMaybeInsideEntity<Placed>();
  const hosts = useEntitySelector("hosts", { allVaults });
  const groups = useEntitySelector("groups", { allVaults });
  const [filters, setFilters] = useState(getDefaultHostFilter);
  const onFiltersChanged = (change: Partial<typeof filters>) =>
    setFilters((before) => ({ ...before, ...change }));
  const list = useRef<SelectHostListHandle>(null);
  const [isAdding, setAdding] = useState(false);
  const stopAdding = () => setAdding(false);
  const addHost = () => {
    dispatch(analytics("newHostButtonPressed", { newHostOrigin: "Toolbar On Select Host Screen" }));
    setAdding(true);
  };
  const pick = (host: Host) => {
    dispatch(analytics("entitySelected", { entity: "Host" }));
    onClick(new Host(host));
    onClose();
  };
  return (
    <FormStage>
      <SelectEntityForm
        title="Select Host"
        vault={allVaults ? undefined : owner}
        filters={filters}
        onFiltersChanged={onFiltersChanged}
        onSearchKeyDown={(event) => list.current?.takeSearchKey(event)}
        additionalFilters={<Tags selectedTags={filters.tags} onChange={onFiltersChanged} />}
        add={{
          isEmpty: hosts.every((host) => exclude?.(host)),
          icon: <HostsIcon />,
          title: "Create hosts",
          description,
          newButtonContent: "New Host",
          onAdd: addHost,
        }}
        onClose={onClose}
      >
        <SelectHostList
          ref={list}
          hosts={hosts}
          groups={groups}
          filters={filters}
          exclude={exclude}
          onFiltersChanged={onFiltersChanged}
          onClick={(entity) => entity instanceof Host && pick(entity)}
        />
      </SelectEntityForm>
      <FormSlider open={isAdding} onClose={stopAdding}>
        <HostSubForm isRoot={allVaults} onHostCreated={pick} onClose={stopAdding} />
      </FormSlider>
    </FormStage>
  );
}
