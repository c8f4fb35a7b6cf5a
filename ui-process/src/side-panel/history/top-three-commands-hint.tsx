import Collapse from "@mui/material/Collapse";
import { useState } from "react";
import { useSelector } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { setSnippet } from "#shared/actions/entities.ts";
import { dispatchRequest } from "#shared/actions/requests.ts";
import type { HistoryCommandFields } from "#shared/records/history-command.ts";
import { Snippet } from "#shared/records/snippet.ts";
import { applyVaultConfig } from "#shared/records/vault.ts";
import { allSnippetsSelector } from "#shared/state/entity-selectors.ts";
import {
  isTopThreePromoClosedSelector,
  setSidepanelTab,
  setTopThreePromoClosed,
} from "#shared/state/sidepanel.ts";
import { defaultVaultToSaveSelector } from "#shared/state/vaults.ts";
import { getVaultName, isPersonalVault } from "#shared/vaults/vault-record.ts";
import { noticingFailure } from "../../base/snacks/failure-notice.ts";
import { windowId } from "../../base/window/window-identity.ts";
import { useWindowStore } from "../../forms/saving/use-window-store.ts";
import { SnippetIcon } from "../../kit/icons/interface-icons.tsx";
import { Button, CodeLine, defineStyles, Typography } from "../../kit/index.ts";

/** A command of this length is typed faster than a snippet is found. */
const TOO_SHORT = 5;

const useStyles = defineStyles()({
  collapse: { flexShrink: 0 },
  hint: {
    display: "grid",
    gap: 5,
    padding: 10,
    borderBottom: "1px solid var(--border-light)",
    transition: "opacity 0.3s",
  },
  offer: { display: "flex", alignItems: "center", gap: 10, padding: 5, color: "var(--text-secondary)" },
  icon: { flexShrink: 0 },
  command: {
    padding: "5px 10px",
    borderRadius: "var(--corner-radius-small-medium)",
    background: "var(--card-a)",
  },
  buttons: { display: "grid", gridTemplateColumns: "1fr 1fr", gap: 10, marginTop: 5 },
});

/** Offers to save the three most used commands, as long as none is a snippet and the offer was never closed. */
export function TopThreeCommandsHint({ commands }: { commands: readonly HistoryCommandFields[] }) {
  const { classes } = useStyles();
  const { store, runner } = useWindowStore();
  const wasClosed = useSelector(isTopThreePromoClosedSelector);
  const snippets = useSelector(allSnippetsSelector);
  const vault = useSelector(defaultVaultToSaveSelector);
  const [status, setStatus] = useState<"offered" | "saving" | "saved">("offered");
  const topThree = commands
    .map(({ script }) => script)
    .filter(({ length }) => length > TOO_SHORT)
    .slice(0, 3);
  const isOffered =
    !wasClosed && topThree.length === 3 && !snippets.some(({ script }) => topThree.includes(script));
  const isShown = status === "saving" || (status === "offered" && isOffered);

  async function save(): Promise<void> {
    setStatus("saving");
    const requests = topThree.map((script) =>
      dispatchRequest(runner, setSnippet, new Snippet({ script, ...applyVaultConfig(vault) })),
    );
    const saved = await noticingFailure(runner, "Not all snippets were saved", Promise.all(requests));
    setStatus(saved ? "saved" : "offered");
    if (!saved) return;
    store.dispatch(
      analytics("newSnippetCreated", {
        snippetLength: -1,
        snippetLines: -1,
        isSharedEntity: "no",
        snippetCreationSource: "Top 3 Snippets Hint in Terminal",
        createdSnippets: 3,
      }),
    );
  }

  function close(): void {
    store.dispatch(setTopThreePromoClosed());
    store.dispatch(analytics("hintClosed", { hintLevel: "Info", hintMessage: "Add Snippets from History" }));
  }

  function showSavedSnippets(): void {
    if (status === "saved") store.dispatch(setSidepanelTab({ screen: "snippets", windowId: windowId() }));
  }

  return (
    <Collapse in={isShown} unmountOnExit className={classes.collapse} onExited={showSavedSnippets}>
      <section aria-label="Top commands" className={classes.hint} style={{ opacity: isShown ? 1 : 0 }}>
        <div className={classes.offer}>
          <SnippetIcon className={classes.icon} />
          <Typography color="inherit" fontSize={12}>
            Save your top-3 commands as snippets to reuse them in one click
            {!isPersonalVault(vault) && `. Saving shares them with everybody in ${getVaultName(vault)}.`}
          </Typography>
        </div>
        {topThree.map((script) => (
          <CodeLine key={script} className={classes.command}>
            {script}
          </CodeLine>
        ))}
        <div className={classes.buttons}>
          <Button size="medium" onClick={close}>
            Close
          </Button>
          <Button size="medium" color="accent" progress={status !== "offered"} onClick={save}>
            Save
          </Button>
        </div>
      </section>
    </Collapse>
  );
}
