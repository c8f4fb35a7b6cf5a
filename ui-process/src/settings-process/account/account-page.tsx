import { useSelector } from "react-redux";
import { isUserAuthorizedSelector } from "#shared/state/user.ts";
import { loadOnFirstUse } from "../../base/window/load-on-first-use.tsx";

const SignedInView = loadOnFirstUse(async () => (await import("./signed-in-view.tsx")).SignedInView);
const SignedOutView = loadOnFirstUse(async () => (await import("./signed-out-view.tsx")).SignedOutView);

export function AccountPage() {
  return useSelector(isUserAuthorizedSelector) ? <SignedInView /> : <SignedOutView />;
}
