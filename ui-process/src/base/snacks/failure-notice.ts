import { addLocalSnackNotification } from "#shared/state/snacks.ts";

const NOTICE_MS = 10_000;

/** The action that tells the user, in this window, that something they asked for did not happen. */
export const failureNotice = (title: string, message: string) =>
  addLocalSnackNotification({
    id: crypto.randomUUID(),
    createdAt: new Date(),
    timer: NOTICE_MS,
    variant: "alert",
    title,
    message,
  });
