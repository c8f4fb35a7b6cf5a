import { useState } from "react";
import { SettingsTabContent } from "../../base/settings/settings-layout.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { VaultEmblem } from "../../kit/icons/emblems.tsx";
import { AuthorizationForm } from "../../sign-in/form/authorization-form.tsx";
import { useReportOpened } from "../../sign-in/use-report.ts";

const useStyles = defineStyles()({
  card: {
    display: "flex",
    flexShrink: 0,
    maxWidth: "100%",
    margin: "auto",
    overflow: "hidden",
    borderRadius: "var(--corner-radius-large)",
    background: "var(--card-a)",
  },
  panel: {
    display: "flex",
    flexDirection: "column",
    flexShrink: 0,
    alignItems: "center",
    justifyContent: "center",
    gap: 20,
    width: 290,
    background: "linear-gradient(160deg, var(--blue-a25), var(--green-a10))",
    textAlign: "center",
    "@media (max-width: 990px)": { display: "none" },
  },
  heading: { margin: 0, fontSize: 20, fontWeight: 700, lineHeight: 1.35 },
});

export function SignedOutView() {
  const { classes } = useStyles();
  const [wasSsoShown, setSsoShown] = useState(false);
  useReportOpened("createAccountScreenOpened", { createAccountScreenType: "Preferences Account Screen" });
  return (
    <SettingsTabContent>
      <div className={classes.card}>
        <AuthorizationForm from="Settings" onSsoDisplayed={() => setSsoShown(true)} />
        {!wasSsoShown && (
          <aside className={classes.panel}>
            <VaultEmblem width={88} height={88} />
            <h2 className={classes.heading}>
              Set up your vault
              <br />
              to enable secure sync
            </h2>
          </aside>
        )}
      </div>
    </SettingsTabContent>
  );
}
