/*
 * Draws the screens that take the place of the vault form: the deletion prompt, the success
 * message and the errors. They keep no state of their own; they read the lifecycle flow and answer
 * it with events, and the flow's next state decides what the panel shows. Results and errors share
 * one centred layout, while the prompt builds its own from cards. The success screen has no
 * buttons, since the flow leaves it by a timer.
 */
import { type ReactNode, useEffect } from "react";
import { useDispatch } from "react-redux";
import type { VaultWithMembers } from "#shared/vaults/permissions.ts";
import { extractVisibleVaultMembers, isOtherVault } from "#shared/vaults/vault-record.ts";
import { DoneEmblem, ErrorEmblem, OfflineEmblem } from "../../kit/icons/emblems.tsx";
import { Button, defineStyles, FormCard, FormContent, Typography, WarningIcon } from "../../kit/index.ts";
import { countedKinds, formatCount } from "../counted-kinds.ts";
import { VaultTile } from "../vault-icons.tsx";
import { VaultMembersData } from "../vault-members-data.tsx";
import { PanelActions } from "./panel-actions.tsx";
import { KindIcon, useRecordCounts } from "./record-counts.tsx";
import { canDeleteVault, type VaultLifecycle } from "./use-vault-lifecycle.ts";
import { vaultEvent } from "./vault-events.ts";

const useStyles = defineStyles()({
  notice: {
    display: "flex",
    flex: 1,
    flexDirection: "column",
    alignItems: "center",
    justifyContent: "center",
    gap: 6,
    padding: 20,
    textAlign: "center",
    "& > svg": { marginBottom: 12 },
  },
  cards: { gap: 10 },
  row: {
    display: "flex",
    alignItems: "center",
    gap: 10,
    "& > svg": { flexShrink: 0, color: "var(--text-secondary)" },
  },
});

interface VaultFormScreenProps {
  icon: ReactNode;
  title: string;
  description?: ReactNode;
  actions?: ReactNode;
}

/**
 * `role="status"` lets screen readers announce the message when it appears. The buttons are kept
 * out of that region.
 */
function VaultFormScreen({ icon, title, description, actions }: VaultFormScreenProps) {
  return (
    <>
      <div role="status" className={useStyles().classes.notice}>
        {icon}
        <Typography variant="h3" color="primary">
          {title}
        </Typography>
        {description && <Typography color="secondary">{description}</Typography>}
      </div>
      {actions && <PanelActions>{actions}</PanelActions>}
    </>
  );
}

export function VaultResultScreen({ result }: { result: "created" | "deleted" }) {
  // For a deletion this is `false`, which the layout treats as no description.
  const description = result === "created" && (
    <>
      Now you can move your entities to it
      <br />
      or create new in this vault to collaborate.
    </>
  );
  return (
    <VaultFormScreen
      icon={<DoneEmblem />}
      title={`The vault has been ${result}!`}
      description={description}
    />
  );
}

/**
 * Serves failed saves and failed deletions alike. "Back" sends RESET, which leads to idle and so
 * to the form, even after a deletion that began at the prompt.
 */
export function VaultErrorScreen({ flow: { state, send } }: { flow: VaultLifecycle }) {
  const back = {
    size: "large",
    fullWidth: true,
    children: "Back",
    onClick: () => send({ type: "RESET" }),
  } as const;
  // What remains here is the generic error of either branch. A failed deletion reads "Couldn't
  // delete vault", and a failed save takes its verb from `SAVE_MODE`, as in "Couldn't update
  // vault".
  if (!state.matches({ saving: "networkError" }) && !state.matches({ deleting: "networkError" })) {
    // The refusal stays in the flow's context after a failed save, so it is shown only while
    // saving; otherwise an old one could appear under a failed deletion. RETRY would be accepted
    // in this state as well, but the screen offers just the way back.
    return (
      <VaultFormScreen
        icon={<ErrorEmblem />}
        title={`Couldn't ${state.matches("deleting") ? "delete" : state.context.SAVE_MODE} vault`}
        description={state.matches("saving") && state.context.refusal}
        actions={<Button {...back} autoFocus color="accent" />}
      />
    );
  }
  // RETRY repeats the request that failed, a save or a deletion, without asking for confirmation
  // again.
  return (
    <VaultFormScreen
      icon={<OfflineEmblem />}
      title="Connection error"
      description="Please check your internet connection and try again"
      actions={
        <>
          <Button autoFocus size="large" color="accent" fullWidth onClick={() => send({ type: "RETRY" })}>
            Try again
          </Button>
          <Button {...back} variant="ghost" />
        </>
      }
    />
  );
}

/** Shows what a deletion would take away, and asks for it. */
export function DeleteVaultScreen({ vault, flow }: { vault: VaultWithMembers; flow: VaultLifecycle }) {
  const { classes } = useStyles();
  const dispatch = useDispatch();
  // Missing counts are read as zeros, which leaves out the card about the data inside and reports
  // 0 for each kind in the event below.
  const counts = useRecordCounts(vault) ?? { host: 0, sshKey: 0, identity: 0, snippet: 0 };
  // With 2 hosts, 1 snippet and nothing else, the card lists two lines, and the kinds at 0 are not
  // mentioned.
  const present = countedKinds.filter((kind) => counts[kind] > 0);
  // Sent once each time the screen mounts, with the counts of that moment; later changes to the
  // counts send nothing. The error screen replaces this one, so a retry mounts it anew and sends
  // the event again.
  useEffect(() => {
    const numbers = {
      numberOfHosts: counts.host,
      numberOfSshKeys: counts.sshKey,
      numberOfSnippets: counts.snippet,
      numberOfIdentities: counts.identity,
    };
    dispatch(vaultEvent("deleteVaultScreenOpened", vault, numbers));
  }, []);

  // The event records the press, before the outcome is known. This screen stays up during the
  // request, with progress on the delete button and Cancel disabled.
  const confirm = () => {
    dispatch(vaultEvent("deleteVaultButtonPressed", vault));
    flow.send({ type: "CONFIRM_DELETE" });
  };
  // The right to delete is checked on every render, so if it is lost while the prompt is open,
  // only Cancel remains. Cancel also takes the focus, so that pressing Enter right away deletes
  // nothing.
  return (
    <>
      <FormContent className={classes.cards}>
        <FormCard>
          <Typography bold>You are going to delete this vault:</Typography>
          <div className={classes.row}>
            <VaultTile vault={vault} />
            <Typography flex ellipsis title={vault.name}>
              {vault.name}
            </Typography>
            <VaultMembersData vault={vault} membersCount={extractVisibleVaultMembers(vault).length} />
          </div>
        </FormCard>
        {present.length > 0 && (
          <FormCard>
            <Typography bold>And all data inside:</Typography>
            {present.map((kind) => (
              <Typography key={kind} className={classes.row}>
                <KindIcon kind={kind} size={16} />
                {formatCount(kind, counts[kind])}
              </Typography>
            ))}
          </FormCard>
        )}
        {isOtherVault(vault) && (
          <FormCard>
            <Typography className={classes.row}>
              <WarningIcon />
              All data in this vault will be deleted
            </Typography>
          </FormCard>
        )}
      </FormContent>
      <PanelActions>
        {canDeleteVault(vault) && (
          <Button size="large" color="destructive" fullWidth progress={flow.isPending} onClick={confirm}>
            Delete
          </Button>
        )}
        <Button
          autoFocus
          size="large"
          variant="ghost"
          fullWidth
          disabled={flow.isPending}
          onClick={() => flow.send({ type: "CANCEL_DELETE" })}
        >
          Cancel
        </Button>
      </PanelActions>
    </>
  );
}
