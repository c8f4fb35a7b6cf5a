import { addLocalSnackNotification } from "#shared/state/snacks.ts";
import { pluralize } from "../kit/index.ts";

/** Without a timer it stays until it is closed: the user may be away. */
const warning = (message: string, timer?: number) =>
  addLocalSnackNotification({
    id: crypto.randomUUID(),
    createdAt: new Date(),
    variant: "message",
    type: "warning",
    message,
    timer,
  });

/** Tells that a copy has ended without some of its items. */
export const leftOutNotice = (count: number, destinationPath: string) =>
  warning(
    `${count} ${pluralize("item", count)} ${count === 1 ? "was" : "were"} left out of the copy to "${destinationPath}".`,
  );

/** Tells that the connection was lost while the files were still being listed, or questions were open. */
export const notBegunNotice = (destinationPath: string) =>
  warning(`A copy to "${destinationPath}" has not begun, because the connection was lost.`);

/** Tells that a copy was given up while it was writing files in place. */
export const cutShortNotice = (names: string[], destinationPath: string) =>
  warning(
    `The copy to "${destinationPath}" was given up halfway. It may have left only a part of ${names.map((name) => `"${name}"`).join(", ")}.`,
  );

/** Tells that an application has saved a remote file that it still had open. */
export const notSentNotice = (filename: string, hostName: string, tempDirectoryPath: string) =>
  addLocalSnackNotification({
    id: crypto.randomUUID(),
    createdAt: new Date(),
    variant: "alert",
    title: "Changes were not sent",
    message: `"${filename}" has been saved, but its panel has left ${hostName}. The changes are only in "${tempDirectoryPath}".`,
  });

/** Tells that a rename, a deletion or the like has failed on a host that no panel shows any more. */
export const unfinishedChangeNotice = (hostName: string, { message }: Error) =>
  warning(`A change of files on "${hostName}" has failed. ${message}`);

/** Answers a retry that cannot succeed. */
export const startAgainNotice = () =>
  warning("The connection of this copy was lost. Start the copy again.", 10_000);
