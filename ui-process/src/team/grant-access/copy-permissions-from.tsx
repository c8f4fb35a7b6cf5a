import ButtonBase from "@mui/material/ButtonBase";
import { useEffect, useRef, useState } from "react";
import type { membersWithAccessToVaultsSelector } from "#shared/state/grant-access.ts";
import {
  Button,
  defineStyles,
  InputField,
  Popover,
  Typography,
  UserListItem,
  useContextMenu,
} from "../../kit/index.ts";
import { innerFocusRing, scrollingArea } from "../../kit/shared-rules.ts";
import { useReport } from "../../sign-in/use-report.ts";
import { Chevron } from "../parts/chevron.tsx";
import { describeMember, type GrantAccessProps } from "./grant-access-flow.ts";

interface SourcesProps {
  sources: ReturnType<typeof membersWithAccessToVaultsSelector>;
  onPick(userId: number): void;
}

const useStyles = defineStyles()({
  panel: { display: "flex", flexDirection: "column", gap: 5, width: 300, padding: 10 },
  list: { maxHeight: 220, ...scrollingArea },
  source: {
    width: "100%",
    minHeight: 36,
    cursor: "default",
    textAlign: "left",
    "&:focus-visible": innerFocusRing,
  },
  nobody: { padding: 8, textAlign: "center" },
});

const fold = (text: string) => text.normalize("NFD").replace(/\p{M}/gu, "").toLowerCase();

export function CopyPermissionsFrom({
  state,
  sources,
  className,
  onPick,
}: SourcesProps & Pick<GrantAccessProps, "state"> & { className?: string }) {
  const { classes } = useStyles();
  const report = useReport();
  const { triggerRef, isOpened, openMenu, closeMenu } = useContextMenu();
  return (
    <>
      <Button
        ref={triggerRef}
        size="medium"
        variant="ghost"
        aria-expanded={isOpened}
        disabled={state.hasTag("pending")}
        rightIcon={<Chevron isOpen={isOpened} />}
        className={className}
        onClick={() => {
          report("copyMemberPermissionsButtonPressed", describeMember(state.context));
          openMenu();
        }}
      >
        Copy permissions from
      </Button>
      <Popover
        aria-label="Copy permissions from"
        open={isOpened}
        anchorEl={triggerRef.current}
        anchorOrigin={{ vertical: "bottom", horizontal: "right" }}
        transformOrigin={{ vertical: "top", horizontal: "right" }}
        className={classes.panel}
        onClose={closeMenu}
      >
        <SourceList
          sources={sources}
          onPick={(userId) => {
            onPick(userId);
            closeMenu();
          }}
        />
      </Popover>
    </>
  );
}

function SourceList({ sources, onPick }: SourcesProps) {
  const { classes } = useStyles();
  const report = useReport();
  const [search, setSearch] = useState("");
  const field = useRef<HTMLInputElement>(null);
  // After the pop-up has taken the focus for itself.
  useEffect(() => field.current?.focus(), []);
  const found = sources.filter(({ email }) => fold(email).includes(fold(search)));
  return (
    <>
      <InputField
        fullWidth
        size="medium"
        inputRef={field}
        placeholder="Search members"
        value={search}
        onChange={({ target }) => setSearch(target.value)}
      />
      <div className={classes.list}>
        {found.map(({ email, userId, avatar }) => (
          <UserListItem
            key={userId}
            component={ButtonBase}
            user={{ email, user_id: userId, avatar }}
            iconSize="medium"
            className={classes.source}
            onClick={() => {
              report("vaultPermissionCopied", { isSearched: search ? "yes" : "no", teamMemberID: email });
              onPick(userId);
            }}
          />
        ))}
        {found.length === 0 && (
          <Typography color="secondary" className={classes.nobody}>
            No members found
          </Typography>
        )}
      </div>
    </>
  );
}
