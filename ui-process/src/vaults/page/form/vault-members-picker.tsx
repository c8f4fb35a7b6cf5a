/*
 * Turns the typed text into one list of offers: people to add, an invitation, and vaults to copy
 * members from. The combobox knows these by their index alone, and choosing one runs the function
 * stored with it. Additions and copies go into the draft through page.form.setMembers, so they are
 * stored when the form is saved, not before. The text, the highlight and whether the list is open
 * live here and are reset as it opens and closes.
 */
import { type ReactNode, useState } from "react";
import { useDispatch, useSelector } from "react-redux";
import { toYesOrNo } from "#shared/analytics/flags.ts";
import { avatarsSelector, getAvatar } from "#shared/state/avatars.ts";
import { isTeamOwnerSelector, teamMembersListSelector } from "#shared/state/user.ts";
import type { VaultWithMembers } from "#shared/vaults/permissions.ts";
import { extractVisibleVaultMembers, type VaultRecord } from "#shared/vaults/vault-record.ts";
import { useWorkflows } from "../../../base/window/common-providers.tsx";
import { defineStyles, ExternalLinkIcon, InputField, Typography, UserListItem } from "../../../kit/index.ts";
import { Option, OptionList } from "../../../kit/selectors/option-list.tsx";
import { useCombobox } from "../../../kit/selectors/use-combobox.ts";
import { redirectToManageTeam } from "../../redirect-to-manage-team.ts";
import type { VaultsController } from "../use-vaults-list.ts";
import { VaultSummary } from "../vault-card.tsx";
import { copyMembers, findMember, type Person } from "../vault-draft.ts";
import { vaultEvent } from "../vault-events.ts";

export const MEMBER_SUGGESTIONS_ID = "vaults-autocomplete-popper";
const LABEL = "Add members by name or email";
/**
 * The margin of 8 at two edges makes up the 16px that the list's maxHeight leaves free.
 */
const POSITION = { placement: "left-start", offset: [0, 10], windowMargin: 8 } as const;

/**
 * Gives the three kinds of offers one shape, so that drawing and choosing need no cases.
 */
interface Offer {
  /**
   * Starts with the kind, so that a person and a vault with the same number do not clash.
   */
  key: string;
  content: ReactNode;
  /** Shown above the first option of a group. */
  heading?: string;
  choose(): void;
}

const useStyles = defineStyles()({
  list: { width: 300, maxHeight: "min(400px, calc(100vh - 16px))" },
  option: { display: "block", padding: "6px 10px" },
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
  // Held in state, not in a ref, so that the arrival of the element causes a render in which the
  // list can be placed.
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  const [isOpen, setOpen] = useState(false);
  const [text, setText] = useState("");
  // May point past the end when the options become fewer; the combobox gets a clamped value. With
  // 4 wanted and 3 options it is 2, and with no options -1.
  const [wanted, setHighlighted] = useState(0);

  const search = text.trim().toLowerCase();
  // An empty search is contained in every string, so an untouched field offers everybody who can
  // be added.
  const matches = ({ email, full_name }: Person) =>
    [email, full_name].some((name) => name.toLowerCase().includes(search));
  // Holds when the whole name or address equals the search. For "anna" both Anna and Joanna match,
  // but Anna alone is named and sorts first.
  const isNamed = ({ email, full_name }: Person) =>
    [email, full_name].some((name) => name.toLowerCase() === search);
  // The user comes first and is taken out of the teammates, so as not to appear twice. The others
  // are cut down to three fields because add spreads a person into the new member, and further
  // fields would end up in the draft.
  const people: Person[] = [
    page.user,
    ...teammates
      .filter(({ user_id, is_access_granted }) => is_access_granted && user_id !== page.user.user_id)
      .map(({ user_id, email, full_name }) => ({ user_id, email, full_name })),
  ];
  // Enter chooses the first one: whoever is named exactly, not somebody whose address merely holds that name.
  const offered = people
    .filter((person) => matches(person) && !findMember(draft.members, person))
    .sort((one, other) => Number(isNamed(other)) - Number(isNamed(one)));
  // Drawn below the options for information. They are not among the options, so the combobox
  // neither counts nor highlights them.
  const pending = teammates.filter((member) => !member.is_access_granted && matches(member));
  // Offered only while the search is empty. The open vault is left out by its id, since
  // presentedVaults holds it too, and a vault without visible members has nothing to copy.
  const sources = page.presentedVaults.filter(
    (vault) => !search && vault.id !== draft.id && extractVisibleVaultMembers(vault).length > 0,
  );
  // Stops an invitation for somebody who is in the vault already: the text matches a member,
  // though it leaves nobody to offer.
  const alreadySelected = search !== "" && draft.members.some(matches);
  // With an empty text the owner still gets the invitation once every possible person has been
  // added.
  const canInvite = offered.length === 0 && isOwner && !alreadySelected;

  const report = (event: string, properties: object) =>
    dispatch(vaultEvent(event, draft, { isSearched: toYesOrNo(text), ...properties }));
  const add = (person: Person) => {
    // setMembers takes the whole list, so the present members go along. The newcomer starts as an
    // Editor and goes to the end.
    page.form.setMembers([...draft.members, { ...person, role: "Editor", vault_id: draft.id! }]);
    report("vaultMemberAdded", { teamMemberID: person.email });
  };
  const copyFrom = (source: VaultRecord) => {
    // Replaces the draft's members, where add extends them. The people who can be added are passed
    // too, for copyMembers to work with.
    page.form.setMembers(copyMembers(source, draft.id!, people));
    report("copyVaultMembersButtonPressed", {
      sourceVaultID: source.id,
      isDefaultVault: toYesOrNo(draft.isDefault),
      numberOfParticipants: extractVisibleVaultMembers(source).length,
    });
  };

  // Serves offered and pending people alike. The row itself is disabled; for an offered person the
  // Option around it takes the choice.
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
  // The position in this array is the index that both Option and onChoose use, so the options must
  // be drawn in this same order.
  const options: Offer[] = [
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
  // A save hides the list without closing it.
  const isShown = isOpen && !page.flow.isPending;

  // Click, typing, the arrows and Enter can all lead here. The early return keeps the event to one
  // for each opening, however many letters are typed.
  const open = () => {
    if (isOpen) return;
    setOpen(true);
    setHighlighted(0);
    dispatch(vaultEvent("addingMembersToVaultStarted", draft));
  };
  // Also runs on blur, so a text left in the field is dropped and the next opening starts with the
  // full list.
  const close = () => {
    setOpen(false);
    setText("");
  };
  const combobox = useCombobox({
    id: MEMBER_SUGGESTIONS_ID,
    isOpen: isShown,
    count: options.length,
    highlighted: Math.min(wanted, options.length - 1),
    onHighlight: setHighlighted,
    onChoose(index) {
      // Runs before close, so the offer is carried out with the text it was found by.
      options[index]!.choose();
      close();
    },
    onClose: close,
    otherKeys: { ArrowDown: open, ArrowUp: open, Enter: open },
  });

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
        value={text}
        disabled={page.flow.isPending}
        slotProps={{
          htmlInput: {
            ...combobox.inputProps,
            "aria-label": LABEL,
            onClick: open,
            onBlur: close,
          },
        }}
        onChange={({ target }) => {
          open();
          setText(target.value);
          // Another text gives another list, so the highlight goes back to the first option, which
          // is an exact name if there is one.
          setHighlighted(0);
        }}
      />
      {isShown && anchor && (
        <OptionList
          combobox={combobox}
          aria-label="Suggestions"
          anchor={anchor}
          position={POSITION}
          className={classes.list}
        >
          {offered.length === 0 && !canInvite && (
            <Typography color="secondary" className={cx(classes.option, classes.line)}>
              No matching members found
            </Typography>
          )}
          {options.map((option, index) => (
            <div key={option.key}>
              {option.heading && heading(option.heading)}
              <Option combobox={combobox} index={index} className={classes.option}>
                {option.content}
              </Option>
            </div>
          ))}
          {pending.length > 0 && heading("Pending access")}
          {pending.map((member) => (
            <div key={member.user_id} className={cx(classes.option, classes.pending)}>
              {personRow(member)}
            </div>
          ))}
        </OptionList>
      )}
    </div>
  );
}
