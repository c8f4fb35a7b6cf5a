import { failureNotice } from "../base/snacks/failure-notice.ts";

export const saveFailureNotice = (message: string) => failureNotice("The workspace was not saved", message);
