import { createSlice, type PayloadAction } from "@reduxjs/toolkit";
import type { RootState } from "./root-reducer.ts";

/** To the user, the tags of all vaults that have one label are one. */
export interface TagWithPermission {
  label: string;
  /** At least one of them lies in a vault that the user may change. */
  canEdit: boolean;
}

/** Every tag that the hosts filter can offer. */
const slice = createSlice({
  name: "filters/tags",
  initialState: { tags: [] as TagWithPermission[] },
  reducers: {
    refreshTags: (_, { payload }: PayloadAction<TagWithPermission[]>) => ({ tags: payload }),
  },
});

export const { refreshTags } = slice.actions;
export const tagsFilter = slice.reducer;

export const tagsWithPermissionSelector = (state: RootState) => state.tagsFilter.tags;
