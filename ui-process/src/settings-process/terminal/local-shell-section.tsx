/*
 * Lets the user choose the shell for local terminals from the detected ones or type a path of
 * their own. Typed paths and the choice are kept in the store, whereas the detected shells are
 * asked for again on each mount. As long as no path is chosen, the environment's default shell is
 * shown.
 */
import { useEffect, useState } from "react";
import { useDispatch, useSelector } from "react-redux";
import { dispatchRequest } from "#shared/actions/requests.ts";
import { getEnvironment } from "#shared/environment/environment.ts";
import {
  addCustomLocalTerminalPath,
  detectShells,
  localTerminalPathSelector,
  removeCustomLocalTerminalPath,
  setLocalTerminalPath,
} from "#shared/state/local-terminal-path.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { SettingsSection, SettingsTitle } from "../../base/settings/settings-layout.tsx";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { IconButton } from "../../kit/buttons/icon-button.tsx";
import { DownArrowIcon, TrashIcon } from "../../kit/icons/interface-icons.tsx";
import { CreatableSelect } from "../../kit/selectors/creatable-select.tsx";

export function LocalShellSection() {
  const dispatch = useDispatch();
  const runner = useWorkflows();
  const { defaultLocalTerminalShell } = getEnvironment();
  const chosen = useSelector(localTerminalPathSelector);
  const customPaths = useSelector((state: RootState) => state.localTerminalPath.customPaths);
  // Starts with the default shell, so the list has an entry before detection answers. If detection
  // fails, the error is ignored and this entry remains.
  const [detected, setDetected] = useState([defaultLocalTerminalShell]);
  useEffect(() => void dispatchRequest(runner, detectShells, undefined).then(setDetected, () => {}), []);

  // The set drops duplicates: a typed path that is also detected is listed once, at its detected
  // place.
  const options = [...new Set([...detected, ...customPaths])];
  // Removing the chosen path also clears the choice, so the field falls back to the default shell.
  // A path that was detected too stays in the list, but loses its trash button.
  const remove = (path: string) => {
    dispatch(removeCustomLocalTerminalPath(path));
    if (path === chosen) dispatch(setLocalTerminalPath(undefined));
  };
  return (
    <SettingsSection>
      <SettingsTitle>Local Terminal Path</SettingsTitle>
      <CreatableSelect
        aria-label="Local Terminal Path"
        options={options}
        value={[chosen ?? defaultLocalTerminalShell]}
        indicator={<DownArrowIcon style={{ marginRight: 6, pointerEvents: "none" }} />}
        isValidNewOption={(text) => !options.includes(text)}
        formatCreateLabel={(text) => `Use ${text}`}
        onAdd={(path, isNew) => {
          // A typed path is remembered as a custom one before it is chosen. An existing option is
          // just chosen.
          if (isNew) dispatch(addCustomLocalTerminalPath(path));
          dispatch(setLocalTerminalPath({ path }));
        }}
        renderOptionEnd={(path) =>
          customPaths.includes(path) && (
            <IconButton
              size="small"
              variant="ghost"
              aria-label={`Remove ${path}`}
              onClick={(event) => {
                // Without this the click would also reach the option and could choose the path
                // being removed.
                event.stopPropagation();
                remove(path);
              }}
            >
              <TrashIcon />
            </IconButton>
          )
        }
      />
    </SettingsSection>
  );
}
