/** The display names of record kinds, by `entityName`; "default" is for kinds without an entry. */
export const ENTITIES_MAP = {
  host: { singular: "Host", plural: "Hosts" },
  group: { singular: "Group", plural: "Groups" },
  snippet: { singular: "Snippet", plural: "Snippets" },
  snippetsPackage: { singular: "Snippets Package", plural: "Snippets Packages" },
  portForwardingRule: { singular: "Port Forwarding Rule", plural: "Port Forwarding Rules" },
  identity: { singular: "Identity", plural: "Identities" },
  sshKey: { singular: "SSH Key", plural: "SSH Keys" },
  knownHost: { singular: "Known Host", plural: "Known Hosts" },
  default: { singular: "Entity", plural: "Entities" },
} as const;

/** Titles of the forms in which records are edited or only viewed. */
export const Titles = {
  edit: "Edit",
  editHostDetails: "Edit Host Details",
  editGroupDetails: "Edit Group Details",
  view: "View",
  viewHostDetails: "View Host Details",
  viewGroupDetails: "View Group Details",
} as const;
