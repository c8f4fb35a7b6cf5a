import { createSlice, type PayloadAction } from "@reduxjs/toolkit";
import type { RootState } from "./root-reducer.ts";

/** Every tag that the hosts filter can offer. */
const slice = createSlice({
  name: "filters/tags",
  initialState: { tags: [] as string[] },
  reducers: {
    refreshTags: (_, { payload }: PayloadAction<string[]>) => ({ tags: payload }),
  },
});

export const { refreshTags } = slice.actions;
export const tagsFilter = slice.reducer;

export const tagsSelector = (state: RootState) => state.tagsFilter.tags;
