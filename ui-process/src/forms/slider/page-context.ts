import { createContext, useCallback, useContext, useState } from "react";
import { useDispatch, useSelector } from "react-redux";
import { previewByPageSelectors } from "./form-preview-selectors.ts";
import { type EntityVault, type SliderPage, updateEntityVault } from "./form-preview-state.ts";

const PageSliderContext = createContext<SliderPage | undefined>(undefined);

/** Tells the forms inside which page's panel they stand in. */
export const PageSliderProvider = PageSliderContext;

export function usePageSliderContext(): SliderPage {
  const page = useContext(PageSliderContext);
  if (!page) throw new Error("PageSliderProvider is missing upper in the tree");
  return page;
}

/** The id that a form keeps for its whole life, also when a nested form opens over it. */
export function useInitialFormId(rootFormId?: string): string {
  const navigation = useSelector(previewByPageSelectors[usePageSliderContext()].formNavigation);
  return useState(rootFormId ?? navigation?.activeFormId ?? "")[0];
}

/** Gives `onChangeVault`, which chooses the vault that the page's open form saves its new record to. */
export function useChangeFormVault() {
  const page = usePageSliderContext();
  const dispatch = useDispatch();
  const onChangeVault = useCallback(
    (entityVault: EntityVault) => void dispatch(updateEntityVault({ page, entityVault })),
    [dispatch, page],
  );
  return { onChangeVault };
}
