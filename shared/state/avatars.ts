import { createReducer } from "@reduxjs/toolkit";
import { createAction } from "../actions/create-action.ts";
import { initPresenceEffect } from "./presence.ts";
import type { RootState } from "./root-reducer.ts";

/** A teammate's picture, by user id. */
export interface Avatar {
  id: number;
  base64: string;
}

export const updateAvatars = createAction<Avatar[]>("UPDATE_AVATARS");
/** By user ids. */
export const downloadAvatars = createAction<number[]>("DOWNLOAD_AVATARS");

export const avatars = createReducer<Avatar[]>([], (builder) =>
  builder
    .addCase(initPresenceEffect.success, (_, { payload }) => payload.avatars)
    .addCase(updateAvatars, (_, { payload }) => payload),
);

export const avatarsSelector = (state: RootState) => state.avatars;

/** A user's picture as the source of an image. The browser tells its real format from its bytes. */
export function getAvatar(all: readonly Avatar[], userId: number | null | undefined): string | undefined {
  const avatar = all.find(({ id }) => id === userId);
  return avatar && `data:image/png;base64,${avatar.base64}`;
}
