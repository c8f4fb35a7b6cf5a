/*
 * Suggests a group when other ungrouped hosts share a setting with the host in the form. Keys made
 * from the host's settings drive the search for matches, and one setting with matches becomes
 * active. Its row shows a banner, or an icon when the banner is not allowed. Accepting either
 * hands the setting and the matching hosts to `onCreateGroup`.
 */
import { type ReactNode, useMemo, useState } from "react";
import { useDispatch, useSelector } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import { Host } from "#shared/records/host.ts";
import { SshConfig } from "#shared/records/ssh-config.ts";
import { TelnetConfig } from "#shared/records/telnet-config.ts";
import { groupPromoSelector, identityPromoSelector, transformGroupBannerToIcon } from "#shared/state/ui.ts";
import type { UiState } from "../../app/window/create-store-for-ui.ts";
import { identityBannerByConfigSelector } from "../../credentials/index.ts";
import { FieldButton, SuggestionBanner, useEntitySelector } from "../../forms/index.ts";
import type { EditedRecord } from "../forms/edited-record.ts";
import { NewGroupIcon } from "../forms/form-icons.ts";
import type { SettingsProtocol } from "../settings/protocols.ts";
import {
  filterHostsWithTheSame,
  type GroupRequest,
  type SharedField,
  sharedFields,
  sharedSettings,
  sharingKey,
} from "./shared-settings.ts";

/**
 * Adds the fields in the order of `sharedFields`, so the values spread into the `useMemo`
 * dependencies below keep their number and order, as React requires.
 */
const byField = <Value,>(valueOfField: (field: SharedField) => Value) =>
  Object.fromEntries(sharedFields.map((field) => [field, valueOfField(field)])) as Record<SharedField, Value>;

/** The hosts that share each setting, and the one setting that is suggested: the last changed, else the best. */
function useSharedSettings(host: Host | undefined, protocol: SettingsProtocol) {
  const hosts = useEntitySelector("hosts");
  // A key is undefined when the field has nothing to share or when there is no host.
  const keys = byField((field) => host && sharingKey(host, protocol, field));
  // The host is built anew for each keystroke, so the search depends on its values instead.
  const matches = useMemo(
    () => byField((field) => (host ? filterHostsWithTheSame(hosts, host, protocol, field) : [])),
    [hosts, protocol, host?.local_id, Boolean(host?.group), ...Object.values(keys)],
  );
  // Filtering keeps the order of `sharedFields`, so the first entry is the best suggestion.
  const shared = sharedFields.filter((field) => matches[field].length > 0);

  // The first render compares the keys with themselves, so nothing counts as changed and the best
  // suggestion wins.
  const [last, setLast] = useState<{ keys: typeof keys; changed?: SharedField }>({ keys });
  const changed = sharedFields.filter((field) => keys[field] !== last.keys[field]);
  // Setting state while rendering makes React render again at once. `last.keys` then equals
  // `keys`, which ends the loop. A change without matches keeps the earlier choice: if the chain
  // changed last and is shared, editing the snippet to something unique still leaves the chain
  // suggested, even when the port is shared too.
  if (changed.length > 0)
    setLast({ keys, changed: changed.find((field) => shared.includes(field)) ?? last.changed });
  // The last changed field may have lost its matches since; the first shared one then takes over.
  // Without any, `active` is undefined and no row offers a group.
  return { matches, active: shared.find((field) => field === last.changed) ?? shared[0] };
}

/** For each row of a host's settings, the banner or icon that offers a group for a value that others share. */
export function useGroupActivationPromo(
  form: EditedRecord,
  protocol: SettingsProtocol,
  onCreateGroup: ((request: GroupRequest) => void) | undefined,
): Record<SharedField, { banner: ReactNode; icon: ReactNode }> {
  const dispatch = useDispatch();
  const root = form.editableEntity;
  const configType = `${protocol}_config` as const;
  const own = root[configType];
  // Passing undefined for a disabled form or a record that is not a host leaves the match lists
  // empty.
  const { matches, active } = useSharedSettings(
    root instanceof Host && !form.isDisabled ? root : undefined,
    protocol,
  );
  // Keeps two banners from being open together: while the identity banner is, this suggestion
  // shows its icon.
  const isBanner = useSelector((state: UiState) => {
    const identityBanner = identityBannerByConfigSelector(state, {
      configType: protocol,
      configLocalId: own?.local_id,
    });
    const isIdentityBannerOpen =
      identityBanner === "opened" && identityPromoSelector(state).variant === "banner";
    return groupPromoSelector(state).variant === "banner" && !isIdentityBannerOpen;
  });

  return byField((field) => {
    const { setting, word } = sharedSettings[field];
    const hostsList = matches[field];
    const accept = (createGroupOrigin: string) => {
      // The group's config starts with this one setting. The cast also covers Telnet, where just
      // the port and the identity can become active, as `sharingKey` gives undefined for the rest.
      const settings = { [setting]: (own as SshConfig)[setting] };
      onCreateGroup?.({
        config: protocol === "ssh" ? new SshConfig(settings) : new TelnetConfig(settings),
        hostsList,
        fieldToRemoveFromConfig: { configType, configField: setting },
      });
      dispatch(analytics("newGroupButtonPressed", { createGroupOrigin }));
    };
    // The banner counts the edited host too: with 3 matches it gets 4, while the analytics event
    // gets 3.
    const banner = (
      <SuggestionBanner
        open={field === active && isBanner}
        count={hostsList.length + 1}
        subject={`this ${word}`}
        advice="Group them for easy updates."
        action="Create a group"
        onAccept={() => accept("Group Activation Banner")}
        onShown={() =>
          dispatch(
            analytics("activationBannerShown", { entity: "Group", numberOfLinkedElements: hostsList.length }),
          )
        }
        onClose={() => {
          dispatch(transformGroupBannerToIcon());
          dispatch(analytics("activationBannerClosed", { entity: "Group" }));
        }}
      />
    );
    // Takes the banner's place in the active row. The negative `tabIndex` keeps it out of the Tab
    // order.
    const icon = field === active && !isBanner && (
      <FieldButton
        name="Create Group icon"
        tooltip="Create Group"
        tabIndex={-1}
        onClick={() => accept("Group Activation in Text Field")}
      >
        <NewGroupIcon />
      </FieldButton>
    );
    return { banner, icon };
  });
}
