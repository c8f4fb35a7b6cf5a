import { createReducer } from "@reduxjs/toolkit";
import { createAction, createLocalAction } from "../actions/create-action.ts";
import type { RootState } from "./root-reducer.ts";

/** The application that opens files with one extension. */
export interface FileTypeAppAssociation {
  /** The extension in lower case, without its dot. */
  type: string;
  appPath: string;
}

export interface SftpSorting {
  sortBy: "filename" | "mtime" | "size" | "extension";
  sortDirection: "ascending" | "descending";
}

interface SftpState extends SftpSorting {
  fileTypeAppAssociations: FileTypeAppAssociation[];
  showHiddenFiles: boolean;
}

export const saveFileTypeAppAssociation = createAction<FileTypeAppAssociation>(
  "SAVE_FILE_TYPE_APP_ASSOCIATION",
);
export const deleteFileTypeAppAssociation = createAction<FileTypeAppAssociation>(
  "DELETE_FILE_TYPE_APP_ASSOCIATION",
);
export const setSftpShowHiddenFiles = createAction<boolean>("SET_SFTP_SHOW_HIDDEN_FILES");
export const setSftpSorting = createAction<SftpSorting>("SET_SFTP_SORTING");

/** Turns this window to its SFTP tab and connects the right panel to the host with this local id. */
export const openHostInSftp = createLocalAction<number>("OPEN_HOST_IN_SFTP");

const initialState: SftpState = {
  fileTypeAppAssociations: [],
  showHiddenFiles: false,
  sortBy: "filename",
  sortDirection: "ascending",
};

const isOfType = (type: string) => (association: FileTypeAppAssociation) =>
  association.type === type.toLowerCase();

export const sftp = createReducer(initialState, (builder) =>
  builder
    .addCase(saveFileTypeAppAssociation, ({ fileTypeAppAssociations }, { payload: { type, appPath } }) => {
      const former = fileTypeAppAssociations.find(isOfType(type));
      if (former) former.appPath = appPath;
      else fileTypeAppAssociations.push({ type: type.toLowerCase(), appPath });
    })
    .addCase(deleteFileTypeAppAssociation, ({ fileTypeAppAssociations }, { payload: { type } }) => {
      const index = fileTypeAppAssociations.findIndex(isOfType(type));
      if (index !== -1) fileTypeAppAssociations.splice(index, 1);
    })
    .addCase(setSftpShowHiddenFiles, (state, { payload }) => {
      state.showHiddenFiles = payload;
    })
    .addCase(setSftpSorting, (state, { payload }) => {
      Object.assign(state, payload);
    }),
);

export const fileTypeAppAssociationsSelector = (state: RootState) => state.sftp.fileTypeAppAssociations;

export const associatedAppSelector = (state: RootState, type: string): string | undefined =>
  fileTypeAppAssociationsSelector(state).find(isOfType(type))?.appPath;
