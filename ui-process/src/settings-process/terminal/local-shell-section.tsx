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
import { defineStyles } from "../../kit/define-styles.ts";
import { DownArrowIcon, TrashIcon } from "../../kit/icons/interface-icons.tsx";
import { CreatableSelect } from "../../kit/selectors/creatable-select.tsx";

const useStyles = defineStyles()({
  option: { display: "flex", alignItems: "center", justifyContent: "space-between", height: 21 },
  arrow: { marginRight: 6 },
});

const toOption = (path: string) => ({ label: path, value: path });

export function LocalShellSection() {
  const { classes } = useStyles();
  const dispatch = useDispatch();
  const runner = useWorkflows();
  const { defaultLocalTerminalShell } = getEnvironment();
  const chosen = useSelector(localTerminalPathSelector);
  const customPaths = useSelector((state: RootState) => state.localTerminalPath.customPaths);
  const [detected, setDetected] = useState([defaultLocalTerminalShell]);
  useEffect(() => void dispatchRequest(runner, detectShells, undefined).then(setDetected, () => {}), []);

  const remove = (path: string) => {
    dispatch(removeCustomLocalTerminalPath(path));
    if (path === chosen) dispatch(setLocalTerminalPath(undefined));
  };
  return (
    <SettingsSection>
      <SettingsTitle>Local Terminal Path</SettingsTitle>
      <CreatableSelect
        aria-label="Local Terminal Path"
        options={[...new Set([...detected, ...customPaths])].map(toOption)}
        value={toOption(chosen ?? defaultLocalTerminalShell)}
        // Tab only moves on, or passing through the page would change the shell.
        tabSelectsValue={false}
        textFieldProps={{ InputProps: { endAdornment: <DownArrowIcon className={classes.arrow} /> } }}
        isValidNewOption={(text) =>
          text.trim() !== "" && ![...detected, ...customPaths].includes(text.trim())
        }
        formatCreateLabel={(text) => `Use ${text}`}
        onCreateOption={(text) => {
          dispatch(addCustomLocalTerminalPath(text.trim()));
          dispatch(setLocalTerminalPath({ path: text.trim() }));
        }}
        onChange={(option) => option && dispatch(setLocalTerminalPath({ path: option.value }))}
        formatOptionLabel={({ label, value }, { context }) => (
          <span className={classes.option}>
            {label}
            {context === "menu" && customPaths.includes(value) && (
              <IconButton
                size="small"
                variant="ghost"
                aria-label={`Remove ${value}`}
                onClick={(event) => {
                  event.stopPropagation();
                  remove(value);
                }}
              >
                <TrashIcon />
              </IconButton>
            )}
          </span>
        )}
      />
    </SettingsSection>
  );
}
