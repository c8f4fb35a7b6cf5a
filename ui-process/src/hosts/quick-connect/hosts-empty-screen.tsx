/*
 * Shows a card in place of an empty host list and decides which vault the first host goes to. A
 * surrounding entity decides first, then the vault chosen in the title, and the personal vault
 * serves users who may not choose. The choice is kept in the store and not in this component, so
 * the selector and the form below it both follow the same value. The compact view leaves out the
 * form and the chooser.
 */
import { type RefObject, useEffect } from "react";
import { useDispatch, useSelector } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import type { Host } from "#shared/records/host.ts";
import { applyVaultConfig, PERSONAL_VAULT } from "#shared/records/vault.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { isTeamSelector } from "#shared/state/user.ts";
import {
  isPendingAccessToTeamSelector,
  selectDefaultVaultForNewEntities,
  setDefaultVaultIdForNewEntities,
} from "#shared/state/vaults.ts";
import { extractVaultConfig, type Placed, type VaultRecord } from "#shared/vaults/vault-record.ts";
import { EmptyScreenCard, EmptyScreenIcon, HostsIcon, useMaybeInsideEntity } from "../../kit/index.ts";
import { EmptyScreenVaultSelector } from "../../vaults/index.ts";
import { CreateHostFromAddress } from "./create-host-from-address.tsx";

interface HostsEmptyScreenProps {
  onEditHost?(host: Host): void;
  /** Without the form, for a picker. */
  isCompactView?: boolean;
  inputRef?: RefObject<HTMLInputElement | null>;
}

/**
 * Team members whose access is still pending count as unable to choose, so their host goes to the
 * personal vault unless an entity surrounds the card.
 */
const canChooseVaultSelector = (state: RootState) =>
  isTeamSelector(state) && !isPendingAccessToTeamSelector(state);

/** The card that is shown while there are no hosts, with the form for the first one. */
export function HostsEmptyScreen({ onEditHost, isCompactView = false, inputRef }: HostsEmptyScreenProps) {
  const dispatch = useDispatch();
  const canChooseVault = useSelector(canChooseVaultSelector);
  const chosenVault = useSelector(selectDefaultVaultForNewEntities);
  // Gives nothing when the card stands outside an entity. Inside one, its vault goes before the
  // chosen one, even while the chooser is shown.
  const surroundingEntity = useMaybeInsideEntity<Placed>();
  // An effect may return only a cleanup function, so void drops what dispatch gives back.
  useEffect(() => void dispatch(analytics("noHostsScreenOpened")), [dispatch]);

  const chooseVault = ({ id }: VaultRecord) => {
    dispatch(setDefaultVaultIdForNewEntities(id));
    // A null id stands for the personal vault.
    dispatch(analytics("emptyScreenVaultSelected", { isPersonal: id === null }));
  };
  const hasChooser = canChooseVault && !isCompactView;

  return (
    <EmptyScreenCard
      isCompactView={isCompactView}
      icon={
        <EmptyScreenIcon>
          <HostsIcon />
        </EmptyScreenIcon>
      }
      title={hasChooser ? "Create host in" : "Create host"}
      titleSuffix={
        hasChooser && <EmptyScreenVaultSelector selectedVault={chosenVault} onVaultSelect={chooseVault} />
      }
      text={<>Save your connection details as hosts&nbsp;{isCompactView && <br />}to connect in one click.</>}
    >
      {!isCompactView && (
        <CreateHostFromAddress
          onEditHost={(host) => onEditHost?.(host)}
          targetVault={
            surroundingEntity
              ? extractVaultConfig(surroundingEntity)
              : applyVaultConfig(canChooseVault ? chosenVault : PERSONAL_VAULT)
          }
          inputRef={inputRef}
        />
      )}
    </EmptyScreenCard>
  );
}
