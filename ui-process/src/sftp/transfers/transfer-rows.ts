import { createReducer, createSelector } from "@reduxjs/toolkit";
import { createLocalAction } from "#shared/actions/create-action.ts";
import { TEMP_SESSION_ID, type TransferDescription } from "#shared/files/files-module.ts";
import type { DeferredFile, TransferEvent } from "#shared/files/transfer.ts";
import type { UiState } from "../../app/window/create-store-for-ui.ts";

/** What the user sees of one running or waiting copy. */
export interface TransferRow extends TransferDescription {
  transferred: number;
  filesTransferred: number;
  filesSkipped: number;
  filesSkippedLength: number;
  /** In milliseconds; null while nothing moves. */
  remaining: number | null;
  speed: number;
  /** The failures that wait for the user. */
  itemsWithError: DeferredFile[];
  /** The copy is being closed, so what fails now is of no interest. */
  isDiscarded: boolean;
}

export type RowEvent = TransferEvent | { type: "restart" } | { type: "discard" };

export const transferAdded = createLocalAction<TransferDescription>("SFTP_TRANSFER_ADDED");
export const transferChanged = createLocalAction<{ id: string; event: RowEvent }>("SFTP_TRANSFER_CHANGED");

const nothingDone = {
  transferred: 0,
  filesTransferred: 0,
  filesSkipped: 0,
  filesSkippedLength: 0,
  remaining: null,
  speed: 0,
  itemsWithError: [],
  isDiscarded: false,
};

/** Returns no row once the copy is over. */
function transferProgressReducer(row: TransferRow, event: RowEvent): TransferRow[] {
  switch (event.type) {
    case "progress": {
      const { item, transferred, length, filesCount, filesTransferred, remaining, speed } = event;
      return [{ ...row, item, transferred, length, filesCount, filesTransferred, remaining, speed }];
    }
    case "skip":
      return [
        {
          ...row,
          filesSkipped: row.filesSkipped + event.files,
          filesSkippedLength: row.filesSkippedLength + event.bytes,
        },
      ];
    case "error":
      if (row.isDiscarded) return [row];
      return [
        { ...row, item: event.deferredFiles[0]?.source ?? row.item, itemsWithError: event.deferredFiles },
      ];
    case "restart":
      return [{ ...row, itemsWithError: [] }];
    case "discard":
      return [{ ...row, isDiscarded: true }];
    case "end":
    case "close":
      return [];
  }
}

export const transferStreams = createReducer<TransferRow[]>([], (builder) =>
  builder
    .addCase(transferAdded, (rows, { payload }) => [...rows, { ...payload, ...nothingDone }])
    .addCase(transferChanged, (rows, { payload: { id, event } }) =>
      rows.flatMap((row) => (row.id === id ? transferProgressReducer(row, event) : [row])),
    ),
);

/** Skipped bytes count as done. */
export function percentageOf({ transferred, filesSkippedLength, length }: TransferRow): number {
  return length === 0 ? 100 : Math.min(Math.round(((transferred + filesSkippedLength) / length) * 100), 100);
}

export const hasFailed = (row: TransferRow): boolean => row.itemsWithError.length > 0;

export const transferStreamsSelector = (state: UiState) => state.transferStreams;

/** All but the downloads and uploads of opened files, which their panel shows. */
export const isBetweenSessions = ({ source, destination }: TransferDescription): boolean =>
  ![source.sessionId, destination.sessionId].includes(TEMP_SESSION_ID);

export const transfersBetweenSessionsSelector = createSelector(transferStreamsSelector, (rows) =>
  rows.filter(isBetweenSessions),
);
