import { type ComponentType, useEffect, useState } from "react";

/**
 * A component whose code is fetched when it is first drawn; until then it renders nothing. With `lazy`, React would
 * hold it back for 300 ms, which is felt where the user has pressed a key.
 */
export function loadOnFirstUse<Props extends object>(
  load: () => Promise<ComponentType<Props>>,
): ComponentType<Props> {
  let Loaded: ComponentType<Props> | undefined;
  return function LoadedOnFirstUse(props: Props) {
    const [state, setState] = useState<{ Component?: ComponentType<Props>; error?: unknown }>({
      Component: Loaded,
    });
    useEffect(() => {
      if (state.Component) return;
      load().then(
        (Component) => {
          Loaded = Component;
          setState({ Component });
        },
        (error) => setState({ error }),
      );
    }, []);
    if (state.error) throw state.error;
    return state.Component && <state.Component {...props} />;
  };
}
