/*
 * Remembers for each settings record, and within it for each protocol, whether the identity banner
 * is undecided, opened or closed. The action writes one protocol's state and the selector reads it
 * back, both through the same key function.
 */
import { createReducer } from "@reduxjs/toolkit";
import { createLocalAction } from "#shared/actions/create-action.ts";
import type { UiState } from "../../app/window/create-store-for-ui.ts";

export type IdentityPath = "ssh" | "telnet";
type BannerOpenState = "not defined" | "opened" | "closed";

interface Config {
  configType: IdentityPath;
  configLocalId: number | null | undefined;
}

const undecided = (): Record<IdentityPath, BannerOpenState> => ({
  ssh: "not defined",
  telnet: "not defined",
});
/**
 * Settings without a local_id share the key "empty". Only null and undefined lead there, so an id
 * of 0 keeps a key of its own.
 */
const keyOfConfig = ({ configLocalId }: Config) => configLocalId ?? "empty";

export const updateIdentityBanner = createLocalAction<Config & { bannerOpenState: BannerOpenState }>(
  "identityPromo/UPDATE_IDENTITY_BANNER",
);

/** For which settings the identity suggestion is open, so that the group suggestion does not compete with it. */
export const identityPromotion = createReducer(
  { identityBanners: { empty: undecided() } as Record<string, ReturnType<typeof undecided>> },
  (builder) =>
    builder.addCase(updateIdentityBanner, ({ identityBanners }, { payload }) => {
      const key = keyOfConfig(payload);
      // Spreading the earlier entry keeps the other protocol's state when one changes.
      identityBanners[key] = {
        ...(identityBanners[key] ?? undecided()),
        [payload.configType]: payload.bannerOpenState,
      };
    }),
);

/**
 * Gives undefined, not "not defined", for settings that no update has reached yet.
 */
export const identityBannerByConfigSelector = (state: UiState, config: Config): BannerOpenState | undefined =>
  state.identityPromotion.identityBanners[keyOfConfig(config)]?.[config.configType];
