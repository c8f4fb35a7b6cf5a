/*
 * A form with a growing list of email fields. The screen owns the rows and derives the invites
 * from them on each render, while the list hands back a new array for each change. The Invite
 * button passes those invites on and stays disabled as long as the rows give none.
 */
import { type ReactNode, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { getInvitesWithFilledEmails, type Invite } from "#shared/actions/team.ts";
import { InviteEmblem } from "../../kit/icons/emblems.tsx";
import { Button, defineStyles, InlineButton } from "../../kit/index.ts";
import { WizardScreen } from "../parts/wizard.tsx";
import { InviteMemberInput } from "./invite-member-input.tsx";
import { inviteOf } from "./send-invites.ts";

export interface InviteScreenProps {
  onSendInvites(invites: Invite[]): void;
  onSendLater(): void;
  leftButtonTitle: string;
  additionalRightButton?: ReactNode;
}

const useStyles = defineStyles()({
  list: { display: "flex", flexDirection: "column", gap: 10, paddingTop: 5, fontSize: 14 },
  add: { alignSelf: "flex-start", fontWeight: 500 },
});

/**
 * The key stays with its row, so React keeps the right field and its focus when a row above is
 * removed; a key made from the position would shift.
 */
const emptyRow = () => ({ key: crypto.randomUUID(), email: "" });
type Row = ReturnType<typeof emptyRow>;

export function InviteScreen(props: InviteScreenProps) {
  // The initializer is a function, so the first row and its key are made once and not on each
  // render.
  const [rows, setRows] = useState(() => [emptyRow()]);
  const invites = getInvitesWithFilledEmails(rows).map(({ email }) => inviteOf(email));
  return (
    <WizardScreen
      isAtTop
      picture={<InviteEmblem />}
      title="Invite members to join your team"
      description={
        <>
          Securely share data with team vaults
          <br />
          and collaborate in real time within terminal sessions.
        </>
      }
      left={
        <Button variant="ghost" onClick={() => props.onSendLater()}>
          {props.leftButtonTitle}
        </Button>
      }
      right={
        <>
          {props.additionalRightButton}
          <Button color="accent" disabled={invites.length === 0} onClick={() => props.onSendInvites(invites)}>
            Invite
          </Button>
        </>
      }
    >
      <InviteMemberList rows={rows} onChange={setRows} />
    </WizardScreen>
  );
}

function InviteMemberList({ rows, onChange }: { rows: Row[]; onChange(rows: Row[]): void }) {
  const { classes } = useStyles();
  const list = useRef<HTMLDivElement>(null);
  // Counts the inputs inside the list, so it relies on one input per row, in row order. A position
  // without an input does nothing.
  const focusRow = (position: number) => list.current?.querySelectorAll("input")[position]?.focus();

  const addRow = () => {
    // The field must be there to take the focus.
    flushSync(() => onChange([...rows, emptyRow()]));
    // rows is still the array from before the addition, so its length is the position of the new
    // row: with 2 rows, the new one is at 2.
    focusRow(rows.length);
  };
  const edit = (row: Row, position: number, email: string) => {
    // The copy leaves the old array untouched, and the spread keeps the key, so the field in use
    // is not mounted anew.
    const edited = rows.with(position, { ...row, email });
    // Looks at the text before the edit. With one empty row, typing "a" gives two rows; the next
    // letter adds none, because the edited row is no longer the last.
    const fillsLastRow = row === rows.at(-1) && row.email === "";
    onChange(fillsLastRow ? [...edited, emptyRow()] : edited);
  };

  return (
    <div ref={list} className={classes.list}>
      {rows.map((row, position) => (
        <InviteMemberInput
          key={row.key}
          email={row.email}
          autoFocus={position === 0}
          onChange={(email) => edit(row, position, email)}
          onRemove={rows.length > 1 ? () => onChange(rows.toSpliced(position, 1)) : undefined}
          onKeyDown={(event) => {
            // Enter on something else inside the field, such as the remove button, keeps its usual
            // effect.
            if (event.key !== "Enter" || !(event.target instanceof HTMLInputElement)) return;
            event.preventDefault();
            if (row === rows.at(-1)) addRow();
            else focusRow(position + 1);
          }}
        />
      ))}
      <InlineButton color="accent" className={classes.add} onClick={addRow}>
        + Add another
      </InlineButton>
    </div>
  );
}
