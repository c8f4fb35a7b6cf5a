import { addLocalSnackNotification } from "#shared/state/snacks.ts";
import { pluralize } from "../../kit/index.ts";

/** Tells that a copy has ended without some of its items. It stays until it is closed: the user may be away. */
export const leftOutNotice = (count: number, destinationPath: string) =>
  addLocalSnackNotification({
    id: crypto.randomUUID(),
    createdAt: new Date(),
    variant: "message",
    type: "warning",
    message: `${count} ${pluralize("item", count)} ${count === 1 ? "was" : "were"} left out of the copy to "${destinationPath}".`,
  });
