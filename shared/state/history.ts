import { createSlice, type PayloadAction } from "@reduxjs/toolkit";
import { logout } from "../actions/account.ts";
import { createRequest } from "../actions/create-request.ts";

/** By the local id of the history record: whether it has a session log, here or in the cloud. */
export type LogFileStatuses = Record<string, "available" | "not available">;

interface HistoryState {
  isShowing: boolean;
  /** Whether the session log that was last asked about can be downloaded from the cloud. */
  sessionLogFileDownloadable: boolean;
  sessionLogsFilesStatus: LogFileStatuses | null;
  /** In bytes. */
  sessionLogsStorageSize: number;
  /** By the local id of the history record: the user's comment on its session log. */
  bookmarksMap: Record<string, string>;
}

/** Like the download, it takes the local id of the history record. */
export const canDownloadSessionLogFile = createRequest<number, void>("CAN_DOWNLOAD_SESSION_LOG_FILE");
export const getLogFileStatuses = createRequest<void, LogFileStatuses>("GET_LOG_FILE_STATUSES");
export const getBookmarksMap = createRequest<void, HistoryState["bookmarksMap"]>("GET_BOOKMARKS_MAP");
export const setBookmark = createRequest<{ historyLocalId: number; comment: string }, void>("SET_BOOKMARK");
export const removeBookmark = createRequest<{ historyLocalId: number }, void>("REMOVE_BOOKMARK");
export const validateSessionLogFileExists = createRequest<string, void>("VALIDATE_SESSION_LOG_FILE_EXIST");
export const downloadSessionLog = createRequest<number, void>("DOWNLOAD_SESSION_LOG_FILE");
/** Fetches the file anew if the one on this device is damaged. What cannot be fetched stays as it is. */
export const replaceDamagedSessionLog = createRequest<number, void>("REPLACE_DAMAGED_SESSION_LOG");
export const syncHistory = createRequest<void, unknown>("SYNC_HISTORY");

const initialState: HistoryState = {
  isShowing: true,
  sessionLogFileDownloadable: false,
  sessionLogsFilesStatus: null,
  sessionLogsStorageSize: 0,
  bookmarksMap: {},
};

const mergeStatuses = (state: HistoryState, { payload }: { payload: LogFileStatuses }) => {
  state.sessionLogsFilesStatus = { ...state.sessionLogsFilesStatus, ...payload };
};

const setDownloadable = (isDownloadable: boolean) => (state: HistoryState) => {
  state.sessionLogFileDownloadable = isDownloadable;
};

const slice = createSlice({
  name: "history",
  initialState,
  reducers: {
    setSessionLogsStorageSize: (state, { payload }: PayloadAction<number>) => {
      state.sessionLogsStorageSize = payload;
    },
    setLogFileStatusForItems: mergeStatuses,
  },
  extraReducers: (builder) =>
    builder
      .addCase(canDownloadSessionLogFile.request, setDownloadable(false))
      .addCase(canDownloadSessionLogFile.success, setDownloadable(true))
      .addCase(canDownloadSessionLogFile.failure, setDownloadable(false))
      .addCase(getLogFileStatuses.success, mergeStatuses)
      .addCase(getBookmarksMap.success, (state, { payload }) => {
        state.bookmarksMap = payload;
      })
      // The comments are personal and must not survive a logout.
      .addCase(logout.success, () => initialState),
});

export const { setSessionLogsStorageSize, setLogFileStatusForItems } = slice.actions;
export const history = slice.reducer;
