/*
 * Asks what to do with records that are tied to the ones being moved or copied. The dependency
 * screen groups them by kind into sections that open on click, while the port forwarding screen
 * lists its rules directly. Both turn plain records into icon, title and subtitle through one
 * table of presenters, and both share the same capped list of rows. The answer leaves through
 * onResolve as a single word that covers all the listed records, so there is no choice per record.
 */
import { useState } from "react";
import {
  type EntityPresenter,
  groupPresenter,
  HostPresenter,
  identityPresenter,
  PortForwardingRulePresenter,
  snippetPresenter,
  sshKeyPresenter,
} from "#shared/records/presenters.ts";
import {
  type BackReferences,
  type ConflictResolutions,
  type LoserKind,
  loserKinds,
  unmarshalEntity,
} from "#shared/vaults/transfer.ts";
import {
  Button,
  Collapse,
  DownArrowIcon,
  defineStyles,
  Item,
  ItemLayout,
  List,
  Typography,
  VellmarEntityIcon,
} from "../../kit/index.ts";
import { innerFocusRing } from "../../kit/shared-rules.ts";
import { type CountedKind, countedKinds, formatCount } from "../counted-kinds.ts";
import { QuestionScreen } from "./wizard-screen.tsx";

type ShownKind = CountedKind | LoserKind | "portForwarding";

/**
 * The never type lets presenters of different records share one table, but it also stops the
 * compiler from checking that a record fits its kind. Callers have to pair them correctly. Groups
 * get an empty description, so their rows show a title alone.
 */
const presenters: Record<ShownKind, EntityPresenter<never>> = {
  host: HostPresenter,
  group: { ...groupPresenter, description: () => "" },
  sshKey: sshKeyPresenter,
  snippet: snippetPresenter,
  identity: identityPresenter,
  portForwarding: PortForwardingRulePresenter,
};

/** A large group can have thousands of dependencies, and the dialog must still open at once. */
const MOST_ROWS = 200;
/** More would not fit into the one line of a closed section. */
const MOST_NAMES = 20;

/**
 * The arrow turns by looking at aria-expanded on the button around it, so that attribute drives
 * the picture as well as screen readers. Children of a section have no background of their own,
 * which lets the hover colour show through.
 */
const useStyles = defineStyles()({
  section: {
    width: "100%",
    padding: "7px 15px 7px 10px",
    border: "none",
    borderRadius: "var(--corner-radius-medium)",
    background: "none",
    color: "var(--text-secondary)",
    font: "inherit",
    textAlign: "left",
    "& > *": { background: "none" },
    "&:hover": { background: "var(--surface-hover-basic)" },
    "&:focus-visible": innerFocusRing,
  },
  arrow: { width: 12, height: 12, transition: "rotate 0.2s", "[aria-expanded=true] &": { rotate: "180deg" } },
  indented: { paddingLeft: 50 },
  losses: { padding: "14px 10px 4px" },
  more: { padding: 10, color: "var(--text-secondary)", fontSize: 12 },
});

/**
 * Presenters work on the unmarshalled entity, not on the plain object from the store. Their
 * functions are taken off the presenter and called alone, so they cannot rely on this. A subtitle
 * equal to the title is blanked, so a record described by its own name does not show it twice.
 */
function present(kind: ShownKind, plain: object) {
  const record = unmarshalEntity(plain) as never;
  const { icon, label, description } = presenters[kind];
  const [title, subtitle] = [label(record), description(record)];
  return { icon: icon(record), title, subtitle: subtitle === title ? "" : subtitle };
}

interface RecordsProps<Kind> {
  kind: Kind;
  records: readonly { local_id: number | null }[];
}

/**
 * With 250 records this draws 200 rows and then "and 50 more". With exactly 200 the last line is
 * left out.
 */
function Rows({ kind, records, className }: RecordsProps<ShownKind> & { className?: string }) {
  const { classes } = useStyles();
  return (
    <List className={className}>
      {records.slice(0, MOST_ROWS).map((record) => (
        <Item key={record.local_id} disableHover {...present(kind, record)} />
      ))}
      {records.length > MOST_ROWS && <li className={classes.more}>and {records.length - MOST_ROWS} more</li>}
    </List>
  );
}

/**
 * An empty kind draws nothing, so callers can pass every kind without checking. The first record
 * lends its icon to the whole section, and the count covers all records even where names and rows
 * are cut. Rows are mounted only while the section is open or closing, which keeps long lists out
 * of the first render.
 */
function DependencySection({ kind, records }: RecordsProps<CountedKind | LoserKind>) {
  const { classes } = useStyles();
  const [isOpen, setOpen] = useState(false);
  if (!records[0]) return null;
  const names = records.slice(0, MOST_NAMES).map((record) => present(kind, record).title);
  return (
    <section>
      <button
        type="button"
        aria-expanded={isOpen}
        className={classes.section}
        onClick={() => setOpen(!isOpen)}
      >
        <ItemLayout
          icon={<VellmarEntityIcon icon={present(kind, records[0]).icon} />}
          title={formatCount(kind, records.length)}
          subtitle={!isOpen && names.join(", ")}
          endAdornment={<DownArrowIcon className={classes.arrow} />}
        />
      </button>
      <Collapse in={isOpen} timeout={200} unmountOnExit>
        <Rows kind={kind} records={records} className={classes.indented} />
      </Collapse>
    </section>
  );
}

interface ConflictProps<Resolution> {
  onCancel(): void;
  onResolve(resolution: Resolution): void;
}

const LOSSES =
  "The items below use what you move. If you copy it, they keep it. If you move it, they are left without it.";

export function DependencyScreen({
  backReferences,
  onCancel,
  onResolve,
}: ConflictProps<ConflictResolutions["resolution"]> & { backReferences: BackReferences }) {
  const { classes } = useStyles();
  // The losers are split off because they depend on the moved items, while the rest is what those
  // items depend on. The rest still includes the port forwarding rules, but only the counted kinds
  // are read from it.
  const { losers, ...needed } = backReferences;
  const needs = countedKinds.some((kind) => needed[kind].length > 0)
    ? "What you move needs the items below. If you copy them, they also stay where they are. If you move them, nobody finds them there any more."
    : "";
  const losses = losers.length > 0 ? LOSSES : "";
  // The text on top is about the needed items if there are some, otherwise about the losers. With
  // 2 needed hosts and 3 losers, the first text goes on top and the second stands between the two
  // groups of sections. With the 3 losers alone, their text moves to the top and is not repeated
  // below. Submitting the form answers Copy, the choice that leaves everything in place.
  return (
    <QuestionScreen
      title="Copy or move dependencies?"
      text={needs || losses}
      onCancel={onCancel}
      onSubmit={() => onResolve("Copy")}
      actions={
        <>
          <Button onClick={() => onResolve("Move")}>Move</Button>
          <Button autoFocus type="submit" color="accent">
            Copy
          </Button>
        </>
      }
    >
      {countedKinds.map((kind) => (
        <DependencySection key={kind} kind={kind} records={needed[kind]} />
      ))}
      {needs && losses && (
        <Typography variant="body2" color="secondary" className={classes.losses}>
          {losses}
        </Typography>
      )}
      {loserKinds.map((kind) => (
        <DependencySection
          key={`${kind} that loses`}
          kind={kind}
          records={losers.filter(({ entityName }) => entityName === kind)}
        />
      ))}
    </QuestionScreen>
  );
}

/**
 * Here submitting answers Move, unlike the dependency screen, where it answers Copy. The other
 * choice is Remove, so the rules cannot be copied from this screen.
 */
export function PortForwardingScreen({
  rules,
  onCancel,
  onResolve,
}: ConflictProps<ConflictResolutions["pfRuleResolution"]> & { rules: BackReferences["portForwarding"] }) {
  return (
    <QuestionScreen
      title="Move or remove port forwarding?"
      text={
        <>
          Hosts are used in the following port forwarding rules.
          <br />
          Move the rules to the same vault as well?
        </>
      }
      onCancel={onCancel}
      onSubmit={() => onResolve("Move")}
      actions={
        <>
          <Button onClick={() => onResolve("Remove")}>Remove</Button>
          <Button autoFocus type="submit" color="accent">
            Move
          </Button>
        </>
      }
    >
      <Rows kind="portForwarding" records={rules} />
    </QuestionScreen>
  );
}
