// The fields and pickers by which hosts, groups, proxies and identities get their credentials.
export * from "./card/credentials-card.tsx";
export * from "./card/key-field.tsx";
export * from "./credential-icons.ts";
export * from "./credential-kinds.ts";
export * from "./credentials-card-menu.tsx";
export * from "./keychain-forms.ts";
export * from "./multi-key-error-mark.tsx";
export * from "./pickers/credential-filters.ts";
export * from "./pickers/select-identity-form.tsx";
export * from "./suggestion/identity-autocomplete-context.tsx";
export * from "./suggestion/identity-promo-state.ts";
export * from "./use-key-options.ts";
