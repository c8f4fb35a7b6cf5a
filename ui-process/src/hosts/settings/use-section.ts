import { useState } from "react";
import { useStore } from "react-redux";
import { analytics } from "#shared/actions/analytics.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import type { BodyOptions, EditedRecord } from "../forms/edited-record.ts";
import type { GroupRequest } from "../group-suggestion/shared-settings.ts";
import { useGroupActivationPromo } from "../group-suggestion/use-group-activation-promo.tsx";
import { mergedConfigOf, type SettingsProtocol } from "./protocols.ts";

export interface SectionProps extends BodyOptions {
  form: EditedRecord;
  /** The settings were just added, so all their rows are shown. */
  isNewProtocol: boolean;
  /** A new record shows only the rows that hold a value, as a saved one does. */
  hideConfig?: boolean;
  /** For a host: opens the form of a group that takes over settings. */
  onCreateGroup?: (request: GroupRequest) => void;
}

export type Section = ReturnType<typeof useSection>;

/** What the rows of one protocol's card share. */
export function useSection(protocol: SettingsProtocol, props: SectionProps) {
  const { form, onCreateGroup } = props;
  const { dispatch, getState } = useStore<RootState>();
  const root = form.editableEntity;
  const config = mergedConfigOf(root, protocol);
  const [areEmptyRowsShown, setEmptyRowsShown] = useState(
    props.isNewProtocol || (root.local_id === null && !props.hideConfig),
  );
  const themeSource = `${root.nameInAnalytic} Edit`;

  /** Sets some of the record's own settings. A null makes the record inherit that setting. */
  function change(settings: Record<string, unknown>): void {
    form.updateFieldValues(
      Object.entries(settings).map(([name, fieldValue]) => ({
        fieldName: `${protocol}_config.${name}`,
        fieldValue,
      })),
    );
    const { color_scheme: theme } = props.isOnHostsPage ? settings : { ...config.current, ...settings };
    if (!theme) return;
    const globalTheme = getState().globalTerminalSettings.colorScheme;
    dispatch(
      analytics("terminalThemeChanged", { theme, source: themeSource, globalTheme, isWorkspace: "no" }),
    );
  }

  return {
    protocol,
    form,
    root,
    config,
    /** Decides which rows are shown, so that none comes or goes while the user types. */
    savedConfig: mergedConfigOf(form.baseEntity, protocol),
    disabled: form.isDisabled,
    themeSource,
    change,
    onCreateGroup,
    promo: useGroupActivationPromo(form, protocol, onCreateGroup),
    areEmptyRowsShown,
    showEmptyRows(): void {
      setEmptyRowsShown(true);
      dispatch(analytics("showConfigDetailsButtonPressed", { entityID: root.local_id ?? -1 }));
    },
  };
}
