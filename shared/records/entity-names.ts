/** Titles of the forms in which records are edited or only viewed. */
export const Titles = {
  edit: "Edit",
  editHostDetails: "Edit Host Details",
  editGroupDetails: "Edit Group Details",
  view: "View",
  viewHostDetails: "View Host Details",
  viewGroupDetails: "View Group Details",
} as const;
