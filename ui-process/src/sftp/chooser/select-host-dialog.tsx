import { useEffect, useRef, useState } from "react";
import { useDispatch, useSelector } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import type { Host } from "#shared/records/host.ts";
import { groupsSelector, hostsSelector } from "#shared/state/entity-selectors.ts";
import { showVaultsEmptyScreenSelector } from "#shared/state/vaults.ts";
import { SelectHostList, type SelectHostListHandle } from "../../hosts/grid/select-host-list.tsx";
import { offerFocus } from "../../hosts/quick-connect/offer-focus.ts";
import { LaptopIcon } from "../../kit/icons/interface-icons.tsx";
import { BackButton, Button, defineStyles, HostsIcon, Typography } from "../../kit/index.ts";
import {
  EmptyListScreen,
  FiltersBar,
  FiltersComponent,
  getDefaultHostFilter,
  Tags,
  useListFilters,
} from "../../lists/index.ts";
import { NoVaultsSelectedScreen, VaultFilterDropdown } from "../../vaults/index.ts";

interface SelectHostDialogProps {
  onScreen: boolean;
  onClose: () => void;
  onConnect: (host: Host) => void;
  onConnectToLocalhost: () => void;
}

const useStyles = defineStyles()({
  chooser: {
    position: "absolute",
    inset: 0,
    zIndex: 3,
    display: "flex",
    flexDirection: "column",
    background: "var(--entity-grid-background)",
  },
  header: {
    display: "flex",
    flexShrink: 0,
    alignItems: "center",
    gap: 8,
    height: "var(--header-height)",
    padding: "0 14px",
    background: "var(--surface-high)",
  },
  local: { "&&": { marginLeft: "auto" } },
  filters: { "&&": { height: 39, minHeight: 0, padding: "0 14px 8px" } },
});

/** Covers a panel while the user picks what it shows. */
export function SelectHostDialog({ onClose, onConnectToLocalhost, ...listProps }: SelectHostDialogProps) {
  const { classes } = useStyles();
  const dispatch = useDispatch();
  const isNoVaultSelected = useSelector(showVaultsEmptyScreenSelector);
  const [isVaultFilterOpen, setVaultFilterOpen] = useState(false);
  return (
    <section
      aria-label="Select Host"
      className={classes.chooser}
      onKeyDown={(event) => {
        if (event.key !== "Escape") return;
        event.stopPropagation();
        onClose();
      }}
    >
      <header className={classes.header}>
        <BackButton hasLabel={false} disableHover={false} color="regular" onClick={onClose} />
        <Typography bold color="primary" whiteSpace="nowrap">
          Select Host
        </Typography>
        <VaultFilterDropdown
          variant="sftp"
          open={isVaultFilterOpen}
          onOpenChange={(isOpen) => {
            if (isOpen) dispatch(analytics("vaultFilterButtonPressed"));
            setVaultFilterOpen(isOpen);
          }}
        />
        <Button
          size="medium"
          color="accent"
          leftIcon={<LaptopIcon />}
          className={classes.local}
          onClick={onConnectToLocalhost}
        >
          Local
        </Button>
      </header>
      {isNoVaultSelected ? <NoVaultsSelectedScreen /> : <ConnectedSelectHost {...listProps} />}
    </section>
  );
}

/** It sorts as the hosts screen does, but has a search of its own. */
function ConnectedSelectHost({ onScreen, onConnect }: Pick<SelectHostDialogProps, "onScreen" | "onConnect">) {
  const { classes } = useStyles();
  const { filters, onFiltersChanged } = useListFilters("hosts", getDefaultHostFilter);
  const list = useRef<SelectHostListHandle>(null);
  const search = useRef<HTMLInputElement>(null);
  useEffect(() => {
    if (onScreen) offerFocus(search.current);
  }, [onScreen]);
  return (
    <>
      <FiltersBar className={classes.filters}>
        <FiltersComponent
          tab="hosts"
          filters={filters}
          onChange={onFiltersChanged}
          searchRef={search}
          onSearchKeyDown={(event) => list.current?.takeSearchKey(event)}
          isOnlySearch
          disableLayoutSwitch
          additionalFilters={<Tags selectedTags={filters.tags} onChange={onFiltersChanged} />}
        />
      </FiltersBar>
      <SelectHostList
        ref={list}
        hosts={useSelector(hostsSelector)}
        groups={useSelector(groupsSelector)}
        filters={filters}
        onFiltersChanged={onFiltersChanged}
        layoutSourceProps={{ onScreen }}
        emptyScreen={<NoHostsScreen />}
        onSelect={onConnect}
      />
    </>
  );
}

function NoHostsScreen() {
  return (
    <EmptyListScreen
      icon={HostsIcon}
      title="No hosts"
      text={
        <>
          Save your connection details as hosts&nbsp;
          <br />
          to connect via SFTP.
        </>
      }
    />
  );
}
