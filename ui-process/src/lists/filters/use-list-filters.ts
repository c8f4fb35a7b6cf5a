import { useCallback, useEffect, useMemo, useState } from "react";
import { useDispatch, useSelector } from "react-redux";
import { logout } from "#shared/actions/account.ts";
import { type ListTab, layoutSelector } from "#shared/state/layout.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { setSorting } from "#shared/state/sorting.ts";
import { useWorkflows } from "../../base/window/common-providers.tsx";
import { listenToActions } from "../../kit/hooks/listen-to-actions.ts";
import { combineFilters, type Filters } from "./filters.ts";

/** The filters and the layout of a screen. Order and layout are remembered; the rest lasts until a logout. */
export function useListFilters<Own extends Filters>(tab: ListTab, getDefault: () => Own) {
  const dispatch = useDispatch();
  const runner = useWorkflows();
  const [own, setOwn] = useState(getDefault);
  const sorting = useSelector((state: RootState) => state.sorting[tab]);
  const layout = useSelector((state: RootState) => layoutSelector(state, tab));
  useEffect(
    () => listenToActions(runner, logout.request.type, () => setOwn(getDefault)),
    [runner, getDefault],
  );

  const filters = useMemo(() => combineFilters(own, sorting), [own, sorting]);
  const onFiltersChanged = useCallback(
    (change: Partial<Own> | Partial<Filters>) => {
      const { sort } = change;
      if (sort) dispatch(setSorting({ tab, sort: sort.type, reverse: sort.reverse }));
      setOwn((former) => ({ ...former, ...change }));
    },
    [dispatch, tab],
  );
  return { filters, onFiltersChanged, layout };
}
