/*
 * Lets the user pick a vault structure from a row of tiles and then edit the vaults it starts
 * with. The choice and the vaults live in the welcome machine; this step only renders them and
 * sends events. Picking a tile replaces the vaults with that structure's preset and unfolds the
 * list, where vaults can be renamed, added and removed. Submitting derives the collaboration mode
 * from the structure.
 */
import {
  mdiAccountGroup,
  mdiAccountMultipleOutline,
  mdiBriefcaseOutline,
  mdiFolderOutline,
  mdiLayersOutline,
  mdiSafeSquareOutline,
  mdiTune,
} from "@mdi/js";
import { Button } from "../../kit/buttons/button.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { createPathIcon } from "../../kit/icons/create-icon.tsx";
import { Collapse } from "../../kit/layout/movements.tsx";
import { chosenFrame } from "../../kit/shared-rules.ts";
import { Link, Note, Step, SubmitButton } from "../../sign-in/parts/step.tsx";
import {
  createNewVaultObject,
  type VaultsStructure,
  vaultsByStructureType,
  vaultsStructureTypes,
} from "../machine/vault-structures.ts";
import { useWelcomeFlowActor } from "../machine/welcome-flow-provider.tsx";
import { RowField, RowList } from "./row-list.tsx";

const VaultIcon = createPathIcon("VaultIcon", mdiSafeSquareOutline, 16);
const PeopleIcon = createPathIcon("PeopleIcon", mdiAccountGroup);
const CustomVaultIcon = createPathIcon("CustomVaultIcon", mdiTune);
/**
 * Looked up by structure type when the tiles are drawn, so each type in the list of structure
 * types needs an icon here.
 */
const structureIcons = {
  Plain: createPathIcon("PlainIcon", mdiSafeSquareOutline, 20),
  Clients: createPathIcon("ClientsIcon", mdiBriefcaseOutline, 20),
  Projects: createPathIcon("ProjectsIcon", mdiFolderOutline, 20),
  Groups: createPathIcon("GroupsIcon", mdiAccountMultipleOutline, 20),
  Environments: createPathIcon("EnvironmentsIcon", mdiLayersOutline, 20),
};

const useStyles = defineStyles()({
  step: { width: 470, "& > header": { margin: "0 20px 10px" } },
  tiles: { display: "flex", gap: 6 },
  tile: {
    flex: 1,
    height: 64,
    padding: 0,
    fontSize: 12,
    "& svg": { display: "block", margin: "0 auto 4px" },
  },
  chosen: chosenFrame,
  list: { maxHeight: 225, "@media (max-height: 550px)": { maxHeight: 145 } },
  end: { display: "flex", alignItems: "center", gap: 6, margin: "0 6px", fontSize: 12, whiteSpace: "nowrap" },
});

export function VaultsStructureStep() {
  const { classes, cx } = useStyles();
  const { context, send } = useWelcomeFlowActor();
  // The structure is undefined until a tile is chosen; the list then stays folded and the button
  // disabled.
  const { vaults, vaultsStructure: structure } = context.onboardingData;

  const choose = (type: VaultsStructure) => {
    // Without this, another click on the chosen tile would set the preset again and discard the
    // names typed so far.
    if (type === structure) return;
    // Going from "Plain" to "Clients" sends the new type, then the vaults preset for "Clients",
    // then the event for the picture with many vaults. Going back to "Plain" ends with the
    // single-vault picture.
    send({ type: "CHANGE_VAULTS_STRUCTURE", data: type });
    send({ type: "SET_VAULTS", data: vaultsByStructureType[type] });
    send({ type: type === "Plain" ? "SET_SINGLE_VAULT_IMAGE" : "SET_MANY_VAULTS_IMAGE" });
  };

  // "Plain" continues as "team", while "Clients", for instance, continues as "business". Working
  // alone has its own event, on the link at the bottom. The list is keyed by the structure, so a
  // new choice mounts fresh rows and repeats their initial scroll and focus.
  return (
    <Step
      title="Set up your team vault structure"
      description="Securely share and manage your SSH configs, keys, passwords, etc. with your team members."
      className={classes.step}
      onSubmit={() =>
        send({ type: "CONTINUE", data: { collaborationMode: structure === "Plain" ? "team" : "business" } })
      }
    >
      <div className={classes.tiles}>
        {vaultsStructureTypes.map((type) => {
          const StructureIcon = structureIcons[type];
          // Before any choice the focus goes to the "Plain" tile, though no tile is marked as
          // pressed yet.
          return (
            <Button
              key={type}
              autoFocus={type === (structure ?? "Plain")}
              aria-pressed={type === structure}
              className={cx(classes.tile, type === structure && classes.chosen)}
              onClick={() => choose(type)}
            >
              <StructureIcon />
              {type}
            </Button>
          );
        })}
      </div>
      <Collapse in={structure !== undefined} mountOnEnter>
        <RowList
          key={structure}
          addLabel="Add vault"
          className={classes.list}
          onAdd={() => send({ type: "ADD_VAULT", data: createNewVaultObject("") })}
        >
          {vaults.map((vault, place) => {
            const isLast = place === vaults.length - 1;
            // The label for all members belongs to the first vault of "Plain" alone; a second
            // vault added there gets the custom icon, as do all vaults of the other structures.
            const isForAll = structure === "Plain" && place === 0;
            // Even a removable vault keeps its place when it is the only one left.
            const isRemovable = vault.removable && vaults.length > 1;
            // A renamed vault is sent whole with its id unchanged, so the key holds and the input
            // keeps its focus while the user types. Only a last row with an empty name, such as
            // one just added, asks for focus.
            return (
              <RowField
                key={vault.id}
                isLast={isLast}
                placeholder="Enter vault name"
                value={vault.name}
                disabled={!vault.editable}
                autoFocus={isLast && vault.name === ""}
                start={<VaultIcon />}
                end={
                  <span className={classes.end}>
                    {isForAll ? (
                      <>
                        <PeopleIcon />
                        All team members
                      </>
                    ) : (
                      <CustomVaultIcon />
                    )}
                  </span>
                }
                onChange={(name) => send({ type: "CHANGE_VAULT", data: { ...vault, name } })}
                onRemove={isRemovable ? () => send({ type: "REMOVE_VAULT", data: vault }) : undefined}
              />
            );
          })}
        </RowList>
      </Collapse>
      <SubmitButton disabled={!structure}>Next</SubmitButton>
      <Note>
        <Link color="regular" onClick={() => send({ type: "WORK_ON_MY_OWN" })}>
          I work on my own
        </Link>
      </Note>
    </Step>
  );
}
