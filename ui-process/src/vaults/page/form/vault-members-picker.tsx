import { type KeyboardEvent, type ReactNode, useEffect, useState } from "react";
import { useDispatch, useSelector } from "react-redux";
import { toYesOrNo } from "#shared/analytics/flags.ts";
import { avatarsSelector, getAvatar } from "#shared/state/avatars.ts";
import { isTeamOwnerSelector, teamMembersListSelector } from "#shared/state/user.ts";
import type { VaultWithMembers } from "#shared/vaults/permissions.ts";
import { extractVisibleVaultMembers, type VaultRecord } from "#shared/vaults/vault-record.ts";
import { useWorkflows } from "../../../base/window/common-providers.tsx";
import { defineStyles, ExternalLinkIcon, InputField, Typography, UserListItem } from "../../../kit/index.ts";
import { PositionedLayer } from "../../../kit/popups/positioned-layer.tsx";
import { redirectToManageTeam } from "../../redirect-to-manage-team.ts";
import type { VaultsController } from "../use-vaults-list.ts";
import { VaultSummary } from "../vault-card.tsx";
import { copyMembers, findMember, type Person } from "../vault-draft.ts";
import { vaultEvent } from "../vault-events.ts";

export const MEMBER_SUGGESTIONS_ID = "vaults-autocomplete-popper";
const LABEL = "Add members by name or email";
const POSITION = { placement: "left-start", offset: [0, 10], windowMargin: 8 } as const;

interface Option {
  key: string;
  content: ReactNode;
  /** Shown above the first option of a group. */
  heading?: string;
  choose(): void;
}

const useStyles = defineStyles()({
  list: {
    width: 300,
    maxHeight: "min(400px, calc(100vh - 16px))",
    padding: 5,
    overflowY: "auto",
    borderRadius: "var(--corner-radius-large)",
    background: "var(--card-c)",
    boxShadow: "0 0 0 1px var(--border-light), 0 5px 20px rgb(0 0 0 / 15%)",
    color: "var(--text-primary)",
  },
  option: {
    padding: "6px 10px",
    borderRadius: "var(--corner-radius-medium)",
    "&[aria-selected=true]": { background: "var(--surface-additional-light)" },
  },
  // Lines up the smaller tile and the name with those of a vault.
  person: { gap: 13, minHeight: 36, padding: "0 3px" },
  pending: { opacity: 0.6 },
  heading: { marginTop: 5, padding: "10px 10px 4px", borderTop: "1px solid var(--border-light)" },
  line: {
    display: "flex",
    alignItems: "center",
    gap: 5,
    minHeight: 28,
    "& svg": { flexShrink: 0, marginLeft: "auto" },
  },
});

/** Adds teammates to a vault by name or e-mail, or takes over the members of another vault. */
export function VaultMembersPicker({ page, draft }: { page: VaultsController; draft: VaultWithMembers }) {
  const { classes, cx } = useStyles();
  const dispatch = useDispatch();
  const runner = useWorkflows();
  const teammates = useSelector(teamMembersListSelector);
  const avatars = useSelector(avatarsSelector);
  const isOwner = useSelector(isTeamOwnerSelector);
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  const [isOpen, setOpen] = useState(false);
  const [text, setText] = useState("");
  const [wanted, setHighlighted] = useState(0);

  const search = text.trim().toLowerCase();
  const matches = ({ email, full_name }: Person) =>
    [email, full_name].some((name) => name.toLowerCase().includes(search));
  const people: Person[] = [
    page.user,
    ...teammates
      .filter(({ user_id, is_access_granted }) => is_access_granted && user_id !== page.user.user_id)
      .map(({ user_id, email, full_name }) => ({ user_id, email, full_name })),
  ];
  const offered = people.filter((person) => matches(person) && !findMember(draft.members, person));
  const pending = teammates.filter((member) => !member.is_access_granted && matches(member));
  const sources = page.presentedVaults.filter(
    (vault) => !search && vault.id !== draft.id && extractVisibleVaultMembers(vault).length > 0,
  );
  const alreadySelected = search !== "" && draft.members.some(matches);
  const canInvite = offered.length === 0 && isOwner && !alreadySelected;

  const report = (event: string, properties: object) =>
    dispatch(vaultEvent(event, draft, { isSearched: toYesOrNo(text), ...properties }));
  const add = (person: Person) => {
    page.form.setMembers([...draft.members, { ...person, role: "Editor", vault_id: draft.id! }]);
    report("vaultMemberAdded", { teamMemberID: person.email });
  };
  const copyFrom = (source: VaultRecord) => {
    page.form.setMembers(copyMembers(source, draft.id!, people));
    report("copyVaultMembersButtonPressed", {
      sourceVaultID: source.id,
      isDefaultVault: toYesOrNo(draft.isDefault),
      numberOfParticipants: extractVisibleVaultMembers(source).length,
    });
  };

  const personRow = (person: Person) => (
    <UserListItem
      component="div"
      disabled
      iconSize="large"
      user={person}
      avatar={getAvatar(avatars, person.user_id)}
      className={classes.person}
    />
  );
  const invitation = (
    <Typography className={classes.line}>
      Invite
      <Typography component="span" ellipsis color={text ? "main" : "secondary"}>
        {text || "new member"}
      </Typography>
      <ExternalLinkIcon />
    </Typography>
  );
  const options: Option[] = [
    ...offered.map((person) => ({
      key: `person ${person.user_id}`,
      content: personRow(person),
      choose: () => add(person),
    })),
    ...(canInvite
      ? [{ key: "invite", content: invitation, choose: () => redirectToManageTeam(runner) }]
      : []),
    ...sources.map((source, index) => ({
      key: `vault ${source.id}`,
      heading: index === 0 ? "Use the members of a vault" : undefined,
      content: <VaultSummary vault={source} />,
      choose: () => copyFrom(source),
    })),
  ];
  const highlighted = Math.min(wanted, options.length - 1);
  const optionId = (index: number) => `${MEMBER_SUGGESTIONS_ID}-${index}`;
  const isShown = isOpen && !page.flow.isPending;
  useEffect(() => {
    document.getElementById(optionId(highlighted))?.scrollIntoView({ block: "nearest" });
  }, [highlighted]);

  const open = () => {
    if (isOpen) return;
    setOpen(true);
    setHighlighted(0);
    dispatch(vaultEvent("addingMembersToVaultStarted", draft));
  };
  const close = () => {
    setOpen(false);
    setText("");
  };
  const choose = (option: Option | undefined) => {
    if (!option) return;
    option.choose();
    close();
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing) return;
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (event.key === "Escape" && isOpen) close();
    else if (event.key === "Enter" && isOpen) choose(options[highlighted]);
    else if (step && isOpen) setHighlighted((highlighted + step + options.length) % options.length || 0);
    else if (step || event.key === "Enter") open();
    else return;
    event.preventDefault();
    event.stopPropagation();
  };

  const heading = (title: string) => (
    <Typography variant="body2" color="secondary" className={classes.heading}>
      {title}
    </Typography>
  );
  return (
    <div ref={setAnchor}>
      <InputField
        fullWidth
        size="medium"
        placeholder={LABEL}
        autoComplete="off"
        value={text}
        disabled={page.flow.isPending}
        slotProps={{
          htmlInput: {
            role: "combobox",
            "aria-label": LABEL,
            "aria-autocomplete": "list",
            "aria-expanded": isShown,
            "aria-controls": isShown ? MEMBER_SUGGESTIONS_ID : undefined,
            "aria-activedescendant": isShown && highlighted >= 0 ? optionId(highlighted) : undefined,
            onClick: open,
            onBlur: close,
            onKeyDown,
          },
        }}
        onChange={({ target }) => {
          open();
          setText(target.value);
          setHighlighted(0);
        }}
      />
      {isShown && anchor && (
        <PositionedLayer
          id={MEMBER_SUGGESTIONS_ID}
          role="listbox"
          aria-label="Suggestions"
          anchor={anchor}
          position={POSITION}
          className={classes.list}
          // The field keeps the focus, or the list would close before the click.
          onMouseDown={(event) => event.preventDefault()}
        >
          {offered.length === 0 && !canInvite && (
            <Typography color="secondary" className={cx(classes.option, classes.line)}>
              No matching members found
            </Typography>
          )}
          {options.map((option, index) => (
            <div key={option.key}>
              {option.heading && heading(option.heading)}
              {/* biome-ignore lint/a11y/useFocusableInteractive lint/a11y/useKeyWithClickEvents: the field has the keyboard */}
              <div
                id={optionId(index)}
                role="option"
                aria-selected={index === highlighted}
                className={classes.option}
                onMouseMove={() => setHighlighted(index)}
                onClick={() => choose(option)}
              >
                {option.content}
              </div>
            </div>
          ))}
          {pending.length > 0 && heading("Pending access")}
          {pending.map((member) => (
            <div key={member.user_id} className={cx(classes.option, classes.pending)}>
              {personRow(member)}
            </div>
          ))}
        </PositionedLayer>
      )}
    </div>
  );
}
