/*
 * Draws one table body for each member of the team: a bold row with the e-mail address, the number
 * of devices and a mark for how many of them have a key, then a row for each device with its key's
 * date or "Pending...". It works from the given list alone and fetches nothing.
 */
import { createDateTimeFormatter } from "#shared/date-time-format.ts";
import type { AuthorizedKeysOfUser } from "#shared/state/multi-key.ts";
import { CheckIcon, CircularProgress, defineStyles } from "../../kit/index.ts";

const dateFormat = createDateTimeFormatter({ dateStyle: "medium" });

/**
 * The fixed layout takes the column widths from the header row, so a long address or device name
 * ends in an ellipsis instead of widening its column. The cells' titles still hold the full text.
 */
const useStyles = defineStyles()({
  table: {
    width: "100%",
    tableLayout: "fixed",
    borderCollapse: "collapse",
    color: "var(--text-primary)",
    fontSize: 12,
    "& th, & td": {
      padding: "6px 0",
      overflow: "hidden",
      textAlign: "left",
      textOverflow: "ellipsis",
      whiteSpace: "nowrap",
    },
    "& th": { color: "var(--text-secondary)", fontWeight: 400 },
    "& tr > :last-child": { textAlign: "right" },
    "& tbody": { borderTop: "1px solid var(--border-light)" },
    "& svg": { verticalAlign: "middle" },
  },
  member: { fontWeight: 700 },
  pending: { color: "var(--text-secondary)" },
  done: { color: "var(--text-success)" },
  ring: {
    borderRadius: "50%",
    boxShadow: "inset 0 0 0 2px var(--border-light)",
    color: "var(--text-accent)",
    verticalAlign: "middle",
  },
});

/** Who of the team has a key on which device. */
export function MembersTable({ members }: { members: readonly AuthorizedKeysOfUser[] }) {
  const { classes, cx } = useStyles();
  return (
    <table className={classes.table}>
      <thead>
        <tr>
          <th style={{ width: "52%" }}>Team member</th>
          <th style={{ width: "18%" }}>Devices</th>
          <th>Status</th>
        </tr>
      </thead>
      {members.map(({ id, email, devices }) => {
        // The percentage of devices with a key: one of two gives 100 * 1 / 2 = 50 and a
        // half-filled ring. For a member without devices the divisor becomes 1, so the share is 0
        // rather than NaN, and no check mark appears.
        const share = (100 * devices.filter(({ public_key }) => public_key).length) / (devices.length || 1);
        return (
          <tbody key={id}>
            <tr className={classes.member}>
              <td title={email}>{email}</td>
              <td>{devices.length}</td>
              <td>
                {share === 100 ? (
                  <CheckIcon className={classes.done} aria-label="All devices have a key" />
                ) : (
                  <CircularProgress
                    variant="determinate"
                    value={share}
                    size={14}
                    thickness={7}
                    className={classes.ring}
                  />
                )}
              </td>
            </tr>
            {devices.map(({ id, name, public_key }) => (
              <tr key={id} className={cx(!public_key && classes.pending)}>
                <td colSpan={2} title={name}>
                  {name}
                </td>
                <td>{public_key ? formatDate(public_key.generated_at) : "Pending..."}</td>
              </tr>
            ))}
          </tbody>
        );
      })}
    </table>
  );
}

function formatDate(time: unknown): string {
  // Going through text matters for null, which Date would otherwise read as 1970. As text, null
  // and undefined both give an invalid date, and the cell stays empty.
  const date = new Date(String(time));
  return Number.isNaN(date.getTime()) ? "" : dateFormat.format(date);
}
