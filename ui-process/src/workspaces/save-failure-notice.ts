import { addLocalSnackNotification } from "#shared/state/snacks.ts";

const NOTICE_MS = 10_000;

export const saveFailureNotice = (message: string) =>
  addLocalSnackNotification({
    id: crypto.randomUUID(),
    createdAt: new Date(),
    timer: NOTICE_MS,
    variant: "alert",
    title: "The workspace was not saved",
    message,
  });
