/*
 * Puts together the page on which an owner sees the team's name, its people, the invitation link
 * and the security settings. What it shows is read from the store through selectors, and it keeps
 * no state itself. The members list and the security settings send their own requests, and the
 * page follows as the store changes. The workflow runner is needed here only for the Manage link.
 */
import { useSelector } from "react-redux";
import {
  isEnterprisePlanSelector,
  isShowInvitationLinkSelector,
  teamForced2FASelector,
  teamMultiplayerSelector,
  teamNameSelector,
} from "#shared/state/user.ts";
import { SettingsSection, SettingsTabContent, SettingsTitle } from "../../base/settings/settings-layout.tsx";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { defineStyles, ExternalLinkIcon, InlineButton, Typography } from "../../kit/index.ts";
import { redirectToManageTeam } from "../../vaults/index.ts";
import { InvitationLinkControl } from "./invitation-link-control.tsx";
import { TeamMembersList } from "./team-members-list.tsx";
import { TeamSecuritySetting } from "./team-security-setting.tsx";

const useStyles = defineStyles()({
  team: { gap: 20 },
  header: { display: "flex", alignItems: "center", justifyContent: "space-between", gap: 20 },
  manage: { flexShrink: 0, fontSize: 14, fontWeight: 500, "& svg": { marginLeft: 6, verticalAlign: -2 } },
});

/** The owner's page: the team's people, its invitations and its security settings. */
export function TeamSettingsPage() {
  const { classes } = useStyles();
  const runner = useWorkflows();
  const name = useSelector(teamNameSelector);
  // Governs the link control alone; the list of members above it shows either way.
  const showsLink = useSelector(isShowInvitationLinkSelector);
  // On an enterprise plan the whole Security section is left out, its title included, so neither
  // setting can be changed from this page.
  const isEnterprise = useSelector(isEnterprisePlanSelector);
  // A missing value counts as false, so the setting reads Disabled instead of having no choice
  // that matches. The same holds for the 2FA setting below.
  const allowsMultiplayer = useSelector(teamMultiplayerSelector) ?? false;
  const requires2FA = useSelector(teamForced2FASelector) ?? false;
  return (
    <SettingsTabContent>
      <SettingsSection className={classes.team}>
        <div className={classes.header}>
          <Typography component="h2" bold ellipsis color="primary" fontSize={16}>
            {name}
          </Typography>
          <InlineButton
            color="accent"
            className={classes.manage}
            onClick={() => redirectToManageTeam(runner)}
          >
            Manage
            <ExternalLinkIcon width={14} height={14} />
          </InlineButton>
        </div>
        <TeamMembersList />
        {showsLink && <InvitationLinkControl />}
      </SettingsSection>
      {!isEnterprise && (
        <SettingsSection>
          <SettingsTitle>Security</SettingsTitle>
          <TeamSecuritySetting
            label="Multiplayer"
            note="Beta"
            setting="realtime_collaboration"
            value={allowsMultiplayer}
          />
          <TeamSecuritySetting
            label="Require 2FA for all team members"
            setting="two_factor_auth"
            value={requires2FA}
          />
        </SettingsSection>
      )}
    </SettingsTabContent>
  );
}
