import { createSlice, type PayloadAction } from "@reduxjs/toolkit";
import { logout, refreshUserProfile } from "../actions/account.ts";
import { deepEqual } from "../deep-equal.ts";
import type { RootState } from "./root-reducer.ts";

type TransitionToTeamStatus = "idle" | "pending_access" | "access_granted";

/** What the cloud service remembers of a user's first steps. */
export interface OnboardingAttributes {
  type: string;
  steps: { codename: string; value: boolean }[];
}

interface OnboardingsState {
  teamOwnerOnboarding: {
    userShouldSeeTeamOnboarding: boolean;
    teamEntryAnimationFinished: boolean;
    teamSuccessAnimationFinished: boolean;
    userClosedTeamOnboarding: boolean;
  };
  teamMemberOnboarding: { transitionToTeamStatus: TransitionToTeamStatus };
  /** The welcome for somebody who has just got access to a team. */
  teamMemberBanner: { shouldShow: boolean; hasSeen: boolean };
  onboardingAttributes: OnboardingAttributes[];
}

type OwnerFlag = keyof OnboardingsState["teamOwnerOnboarding"];

const initialState: OnboardingsState = {
  teamOwnerOnboarding: {
    userShouldSeeTeamOnboarding: false,
    teamEntryAnimationFinished: false,
    teamSuccessAnimationFinished: false,
    userClosedTeamOnboarding: false,
  },
  teamMemberOnboarding: { transitionToTeamStatus: "idle" },
  teamMemberBanner: { shouldShow: false, hasSeen: false },
  onboardingAttributes: [],
};

const setOwnerFlag =
  (flag: OwnerFlag) =>
  (state: OnboardingsState, { payload }: PayloadAction<boolean>) => {
    state.teamOwnerOnboarding[flag] = payload;
  };

const findStep = (records: OnboardingAttributes[], type: string, codename: string) =>
  records.find((record) => record.type === type)?.steps.find((step) => step.codename === codename);

const slice = createSlice({
  name: "onboardings",
  initialState,
  reducers: {
    setOnboardingAttributes: (state, { payload }: PayloadAction<OnboardingAttributes[]>) => {
      if (!deepEqual(state.onboardingAttributes, payload)) state.onboardingAttributes = payload;
    },
    setUserShouldSeeTeamOnboarding: setOwnerFlag("userShouldSeeTeamOnboarding"),
    setTeamEntryAnimationFinished: setOwnerFlag("teamEntryAnimationFinished"),
    setTeamSuccessAnimationFinished: setOwnerFlag("teamSuccessAnimationFinished"),
    setUserClosedTeamOnboarding: setOwnerFlag("userClosedTeamOnboarding"),
    setTeamOnboardingFlagsToInitialState: (state) => {
      state.teamOwnerOnboarding = initialState.teamOwnerOnboarding;
    },
    setTransitionToTeamStatus: (state, { payload }: PayloadAction<TransitionToTeamStatus>) => {
      state.teamMemberOnboarding.transitionToTeamStatus = payload;
    },
    setShouldShowTeamMemberExperienceBanner: (state, { payload }: PayloadAction<boolean>) => {
      state.teamMemberBanner.shouldShow = payload;
    },
    setHasSeenTeamMemberExperienceBanner: (state, { payload }: PayloadAction<boolean>) => {
      state.teamMemberBanner.hasSeen = payload;
    },
  },
  extraReducers: (builder) =>
    builder
      .addCase(logout.success, () => initialState)
      .addCase(refreshUserProfile.success, (state, { payload: profile }) => {
        if (profile.account.team) return;
        state.teamMemberOnboarding = initialState.teamMemberOnboarding;
        state.teamMemberBanner = initialState.teamMemberBanner;
      }),
});

export const {
  setOnboardingAttributes,
  setUserShouldSeeTeamOnboarding,
  setTeamEntryAnimationFinished,
  setTeamSuccessAnimationFinished,
  setUserClosedTeamOnboarding,
  setTeamOnboardingFlagsToInitialState,
  setTransitionToTeamStatus,
  setShouldShowTeamMemberExperienceBanner,
  setHasSeenTeamMemberExperienceBanner,
} = slice.actions;
export const onboardings = slice.reducer;

const recordsSelector = (state: RootState) => state.onboardings.onboardingAttributes;
const stepSelector = (type: string, codename: string) => (state: RootState) =>
  findStep(recordsSelector(state), type, codename)?.value === true;

export const teamUserHasInvited = stepSelector("team", "has_invited_members");
export const teamUserHasShared = stepSelector("team", "has_shared_data");
const userShouldSeeTeamOnboarding = (state: RootState) =>
  state.onboardings.teamOwnerOnboarding.userShouldSeeTeamOnboarding;
export const teamEntryAnimationFinished = (state: RootState) =>
  state.onboardings.teamOwnerOnboarding.teamEntryAnimationFinished;
export const teamSuccessAnimationFinished = (state: RootState) =>
  state.onboardings.teamOwnerOnboarding.teamSuccessAnimationFinished;
export const selectIsTransitioningToTeam = (state: RootState) =>
  state.onboardings.teamMemberOnboarding.transitionToTeamStatus === "pending_access";

const selectIsTeamMemberPromotionBannerShown = (state: RootState) =>
  state.onboardings.teamMemberBanner.shouldShow;
export const selectHasSeenTeamMemberExperienceBanner = (state: RootState) =>
  state.onboardings.teamMemberBanner.hasSeen;

/** What the hosts screen shows in its place for a banner. */
export function selectPromotionBannerType(
  state: RootState,
): "teamMemberExperience" | "teamSetup" | undefined {
  if (selectIsTeamMemberPromotionBannerShown(state)) return "teamMemberExperience";
  return userShouldSeeTeamOnboarding(state) ? "teamSetup" : undefined;
}
