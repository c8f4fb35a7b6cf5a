import type { ComponentProps } from "react";
import { useDispatch, useSelector } from "react-redux";
import type { Action } from "#shared/actions/create-action.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { SettingsSwitch } from "../../base/settings/settings-layout.tsx";

interface StateSwitchProps extends Omit<ComponentProps<typeof SettingsSwitch>, "checked" | "onChange"> {
  selector(state: RootState): boolean;
  toAction(isOn: boolean): Action;
}

/** A switch for one flag of the shared state. */
export function StateSwitch({ selector, toAction, ...switchProps }: StateSwitchProps) {
  const dispatch = useDispatch();
  return (
    <SettingsSwitch
      {...switchProps}
      checked={useSelector(selector)}
      onChange={(isOn) => dispatch(toAction(isOn))}
    />
  );
}

/** For a flag that has one action for each direction. */
export const either = (enable: () => Action, disable: () => Action) => (isOn: boolean) =>
  isOn ? enable() : disable();
