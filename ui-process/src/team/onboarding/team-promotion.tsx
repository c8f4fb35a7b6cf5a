import { useState } from "react";
import { useSelector } from "react-redux";
import { selectPromotionBannerType } from "#shared/state/onboardings.ts";
import { loadOnFirstUse } from "../../base/window/load-on-first-use.tsx";

const NewTeamSetup = loadOnFirstUse(async () => (await import("./new-team-setup.tsx")).NewTeamSetup);
const TeamMemberExperiencePromoBanner = loadOnFirstUse(
  async () => (await import("./team-member-banner.tsx")).TeamMemberExperiencePromoBanner,
);

/** The place above the hosts that tells a new owner, or a new member, what comes next. */
export function TeamPromotion({ onScreen }: { onScreen: boolean }) {
  const type = useSelector(selectPromotionBannerType);
  const isForMember = type === "teamMemberExperience";
  // The banner stays after it is dismissed, to collapse.
  const [hasBanner, setHasBanner] = useState(false);
  if (isForMember && !hasBanner) setHasBanner(true);
  return (
    <>
      {hasBanner && <TeamMemberExperiencePromoBanner visible={isForMember} />}
      {type === "teamSetup" && <NewTeamSetup onScreen={onScreen} />}
    </>
  );
}
