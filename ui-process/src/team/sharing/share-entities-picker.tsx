/*
 * Lets the user choose which personal records go to the team vault and what access the team uses.
 * The candidates come from the store, while the choice is kept as a set of keys that the lists
 * component shows and edits. On each render the kinds are narrowed to the chosen records, and
 * either button passes that result to the parent. Moving the records is left to the parent.
 */
import { useState } from "react";
import { useSelector } from "react-redux";
import type { CredentialsMode } from "#shared/records/credentials-mode.ts";
import { Button, Divider, defineStyles, InputField, pluralize, Typography } from "../../kit/index.ts";
import { scrollingArea } from "../../kit/shared-rules.ts";
import { VaultIcon } from "../../vaults/index.ts";
import { WizardForm } from "../parts/wizard.tsx";
import { CredentialsModeChooser } from "./credentials-mode-chooser.tsx";
import { type CandidateKind, shareCandidatesSelector } from "./share-candidates.ts";
import { ShareEntitiesLists } from "./share-entities-lists.tsx";

interface ShareEntitiesPickerProps {
  /** Both get the kinds with only their selected records. */
  onMove(selection: CandidateKind[], mode: CredentialsMode): void;
  /**
   * Gets no mode, since the user may postpone before choosing one.
   */
  onLater(selection: CandidateKind[]): void;
}

/**
 * The zero minimum width lets a column become narrower than its longest text, so long labels can
 * be cut off with an ellipsis.
 */
const column = { display: "flex", flexDirection: "column", gap: 10, minWidth: 0 } as const;

const useStyles = defineStyles()({
  columns: { display: "flex", flex: 1, minHeight: 0 },
  question: { ...column, flex: 6, padding: 30, ...scrollingArea },
  records: { ...column, flex: 5, paddingTop: 30, borderLeft: "1px solid var(--border-light)" },
  filter: { ...column, padding: "0 20px" },
  vault: { color: "var(--text-primary)", whiteSpace: "nowrap", "& > svg": { verticalAlign: -2 } },
  divider: { flexShrink: 0 },
});

export function ShareEntitiesPicker({ onMove, onLater }: ShareEntitiesPickerProps) {
  const { classes } = useStyles();
  // The list stays live while the picker is open, whereas the selection below takes its starting
  // keys from the first render only.
  const kinds = useSelector(shareCandidatesSelector);
  // A record that a sync brings meanwhile is listed, but not shared unseen.
  const [selected, setSelected] = useState<ReadonlySet<string>>(
    () => new Set(kinds.flatMap(({ candidates }) => candidates.map(({ key }) => key))),
  );
  // Nothing is preselected, so the user has to make a choice before the move button is enabled.
  const [mode, setMode] = useState<CredentialsMode | null>(null);
  // The filter affects just the rows that are drawn. Selected records that it hides still count
  // and still move.
  const [filter, setFilter] = useState("");
  // Starting from the current candidates drops the key of a record that has left the store
  // meanwhile. Kinds without a selected record stay in the result with an empty list, so they are
  // reported as zero.
  const selection = kinds.map((kind) => ({
    ...kind,
    candidates: kind.candidates.filter(({ key }) => selected.has(key)),
  }));
  // With 2 groups, 5 hosts, no packages and 1 snippet this is 8. The size of the key set would not
  // do, as it may still hold keys of records that are gone.
  const count = selection.reduce((sum, { candidates }) => sum + candidates.length, 0);

  // The click handler checks the mode again although the button is disabled without one: this
  // narrows the type, as onMove doesn't accept null.
  return (
    <WizardForm
      left={
        <Button variant="ghost" onClick={() => onLater(selection)}>
          Do it later
        </Button>
      }
      right={
        <Button
          color="accent"
          disabled={count === 0 || !mode}
          onClick={() => mode && onMove(selection, mode)}
        >
          Move to Team Vault
        </Button>
      }
    >
      <div className={classes.columns}>
        <div className={classes.question}>
          <Typography component="h2" variant="h2" color="primary">
            Share data with your team
          </Typography>
          <Typography color="secondary">
            Move your data to the{" "}
            <b className={classes.vault}>
              <VaultIcon /> Team vault
            </b>{" "}
            to share.
          </Typography>
          <Divider className={classes.divider} />
          <Typography bold color="primary">
            What access is used in your team?
          </Typography>
          <CredentialsModeChooser variant="shareEntitiesDialog" value={mode} onChange={setMode} />
        </div>
        <div className={classes.records}>
          <div className={classes.filter}>
            <InputField
              fullWidth
              label="Filter"
              value={filter}
              onChange={({ target }) => setFilter(target.value)}
            />
            <Typography variant="body2" color="secondary">
              {count} {pluralize("item", count)} selected
            </Typography>
          </div>
          <ShareEntitiesLists kinds={kinds} filter={filter} selected={selected} onChange={setSelected} />
        </div>
      </div>
    </WizardForm>
  );
}
