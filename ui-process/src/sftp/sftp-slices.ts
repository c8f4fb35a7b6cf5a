import { createReducer } from "@reduxjs/toolkit";
import { createLocalAction } from "#shared/actions/create-action.ts";
import { openHostInSftp } from "#shared/state/sftp.ts";
import { changedSftpFiles } from "./opened-files/changed-files-state.ts";
import { transferStreams } from "./transfers/transfer-rows.ts";

export const takePendingSftpHost = createLocalAction("TAKE_PENDING_SFTP_HOST");

/** The local id of a host that waits for the screen, which may not have been loaded yet. */
const pendingSftpHostId = createReducer<number | null>(null, (builder) =>
  builder.addCase(openHostInSftp, (_, { payload }) => payload).addCase(takePendingSftpHost, () => null),
);

/** The SFTP screen's part of a window's own state. */
export const sftpSlices = { changedSftpFiles, pendingSftpHostId, transferStreams };
