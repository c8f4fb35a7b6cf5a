// The controls by which screens and forms show, choose and change vaults. The model is in `shared/vaults/`.
export * from "./filter/vault-filter-dropdown.tsx";
export * from "./get-edit-title.ts";
export * from "./get-last-seen-message.ts";
export * from "./menus/use-vault-menus.ts";
export * from "./menus/vault-menu-items.tsx";
export * from "./new-vault-commands.ts";
export * from "./no-vaults-selected-screen.tsx";
export * from "./redirect-to-manage-team.ts";
export * from "./request-change-vault.ts";
export * from "./select-member-role.tsx";
export * from "./selects/credentials-card-vault-selector.tsx";
export * from "./selects/use-vault-select-menu.ts";
export * from "./selects/vault-selects.tsx";
export * from "./show-vault-of.ts";
export * from "./vault-icons.tsx";
export * from "./vault-members-data.tsx";
export * from "./vault-presenters.tsx";
