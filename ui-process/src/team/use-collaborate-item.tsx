import { useDispatch, useSelector } from "react-redux";
import { showDialogImpl } from "#shared/actions/dialogs.ts";
import { isTeamSelector } from "#shared/state/user.ts";
import type { Placed } from "#shared/vaults/vault-record.ts";
import { windowId } from "../base/window/window-identity.ts";
import type { MenuItemRecord } from "../kit/index.ts";
import { CollaborateIcon } from "./team-icons.ts";

type Shareable = Placed & { local_id: number | null };

export const SHARE_AND_INVITE_DIALOG = "ShareAndInvite";

const isStored = ({ local_id }: Shareable) => local_id !== null;

export interface ShareWish {
  /** Stored records by their kind; groups without their children. */
  entitiesToShare: Record<string, readonly Shareable[]>;
  /** False where no host or group goes along: the user is then not asked where credentials are to lie. */
  hasSharingSelector?: boolean;
  entryPointForAnalytics: string;
}

/** Builds the menu entry by which a user without a team sets one up for some records. */
export function useCollaborateItem(): (wish: ShareWish) => MenuItemRecord {
  const dispatch = useDispatch();
  const isTeam = useSelector(isTeamSelector);
  return (wish) => ({
    name: "Collaborate",
    icon: <CollaborateIcon />,
    visible: !isTeam && Object.values(wish.entitiesToShare).some((records) => records.some(isStored)),
    handler: () =>
      void dispatch(
        showDialogImpl.request({
          dialog: SHARE_AND_INVITE_DIALOG,
          target: windowId(),
          props: { ...wish },
          options: { closeOnBackdropClick: false },
        }),
      ),
  });
}
