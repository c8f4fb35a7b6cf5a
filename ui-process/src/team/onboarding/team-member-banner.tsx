/*
 * Tells a team member how many vaults they can reach, and reports the first sight and the
 * dismissal of that message. The parent decides visibility through `visible`; a dismissal only
 * changes the store, and the banner goes once the parent passes false.
 */
import { useEffect } from "react";
import { useDispatch, useSelector } from "react-redux";
import {
  selectHasSeenTeamMemberExperienceBanner,
  setHasSeenTeamMemberExperienceBanner,
  setShouldShowTeamMemberExperienceBanner,
} from "#shared/state/onboardings.ts";
import { defaultWithCustomVaultsSelector } from "#shared/state/vaults.ts";
import { defineStyles, PromotionBanner, PromotionBannerWrapper, pluralize } from "../../kit/index.ts";
import { useReport } from "../../sign-in/use-report.ts";
import { VaultIcon } from "../../vaults/index.ts";

const promotion = { promotionLocation: "Hosts", promotionType: " Welcome To Team Vault" };

const useStyles = defineStyles()({ place: { padding: "20px 20px 1px" } });

export function TeamMemberExperiencePromoBanner({ visible }: { visible: boolean }) {
  const { classes } = useStyles();
  const dispatch = useDispatch();
  const report = useReport();
  const count = useSelector(defaultWithCustomVaultsSelector).length;
  // The selector hook stands before `&&` so that it runs on every render; behind `visible` it
  // would be skipped at times and break React's order of hooks.
  const isFirstSight = !useSelector(selectHasSeenTeamMemberExperienceBanner) && visible;
  useEffect(() => {
    if (!isFirstSight) return;
    // Storing the flag makes `isFirstSight` false, so the effect's next run returns at once and
    // the showing is not reported again while the flag stays set.
    dispatch(setHasSeenTeamMemberExperienceBanner(true));
    report("promotionShown", promotion);
  }, [isFirstSight]);

  return (
    <PromotionBannerWrapper visible={visible}>
      <div className={classes.place}>
        <PromotionBanner
          icon={<VaultIcon width={16} height={16} />}
          title={`You’ve got access to ${count} ${pluralize("vault", count)}.`}
          description="Collaborate and stay synced with your team."
          onDismissClick={() => {
            report("promotionDismissed", promotion);
            dispatch(setShouldShowTeamMemberExperienceBanner(false));
          }}
        />
      </div>
    </PromotionBannerWrapper>
  );
}
