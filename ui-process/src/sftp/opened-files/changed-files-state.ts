import { createReducer } from "@reduxjs/toolkit";
import { createLocalAction } from "#shared/actions/create-action.ts";
import type { ChangedOpenedFile } from "#shared/files/files-module.ts";
import type { UiState } from "../../app/window/create-store-for-ui.ts";
import type { PanelId } from "../panel/sftp-panel.ts";

/** An opened remote file whose temporary copy holds changes that the host does not have. */
export interface ChangedSftpFile extends ChangedOpenedFile {
  sftpContainerId: PanelId;
  /** The host's folder that the file came from. */
  folder: string;
}

export const setChangedFile = createLocalAction<ChangedSftpFile>("SET_CHANGED_SFTP_FILE");
/** By its temporary folder. */
export const removeChangedFile = createLocalAction<string>("REMOVE_CHANGED_SFTP_FILE");
export const removeAllChangedFiles = createLocalAction<PanelId>("REMOVE_ALL_CHANGED_SFTP_FILES");

export const changedSftpFiles = createReducer<ChangedSftpFile[]>([], (builder) =>
  builder
    .addCase(setChangedFile, (files, { payload }) => {
      const index = files.findIndex(
        ({ tempDirectoryPath }) => tempDirectoryPath === payload.tempDirectoryPath,
      );
      return index === -1 ? [...files, payload] : files.with(index, payload);
    })
    .addCase(removeChangedFile, (files, { payload }) =>
      files.filter(({ tempDirectoryPath }) => tempDirectoryPath !== payload),
    )
    .addCase(removeAllChangedFiles, (files, { payload }) =>
      files.filter(({ sftpContainerId }) => sftpContainerId !== payload),
    ),
);

export const changedFilesOfPanelSelector = (state: UiState, panelId: PanelId) =>
  state.changedSftpFiles.filter(({ sftpContainerId }) => sftpContainerId === panelId);
