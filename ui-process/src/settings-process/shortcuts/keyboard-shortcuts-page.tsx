/*
 * Shows the settings tab where a shortcut scheme is chosen and edited. One manager lives as long
 * as the page. Both children change it directly and then call `refresh`, which copies its current
 * scheme into React state and sends the scheme's value to the store.
 */
import { useEffect, useState } from "react";
import { useDispatch } from "react-redux";
import { ShortcutSchemesManager } from "#shared/shortcuts/shortcut-schemes-manager.ts";
import { updateShortcutsScheme } from "#shared/state/shortcuts.ts";
import { SettingsSection, SettingsTabContent } from "../../base/settings/settings-layout.tsx";
import { SchemeHeader } from "./scheme-header.tsx";
import { ShortcutList } from "./shortcut-list.tsx";

export function KeyboardShortcutsPage() {
  const dispatch = useDispatch();
  const [manager] = useState(() => new ShortcutSchemesManager());
  const [current, setCurrent] = useState(() => manager.currentScheme);
  const refresh = () => {
    // Read anew after each change, since an edit may have put another scheme in place. It is
    // undefined when shortcuts are off.
    const { currentScheme } = manager;
    setCurrent(currentScheme);
    dispatch(updateShortcutsScheme(currentScheme?.value));
  };
  useEffect(() => {
    if (current) refresh();
  }, []);

  return (
    <SettingsTabContent>
      <SettingsSection>
        <SchemeHeader manager={manager} current={current} onChanged={refresh} />
        {current && current.value.shortcuts.length > 0 && (
          <ShortcutList manager={manager} scheme={current.value} onChanged={refresh} />
        )}
      </SettingsSection>
    </SettingsTabContent>
  );
}
