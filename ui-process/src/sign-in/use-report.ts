import { useEffect } from "react";
import { useDispatch } from "react-redux";
import { type AnalyticsProperties, analytics } from "#shared/actions/analytics.ts";

export function useReport() {
  const dispatch = useDispatch();
  return (name: string, properties?: AnalyticsProperties) => void dispatch(analytics(name, properties));
}

/** Reports once that a screen has opened; nothing without a name. */
export function useReportOpened(name: string | undefined, properties?: AnalyticsProperties): void {
  const report = useReport();
  useEffect(() => {
    if (name) report(name, properties);
  }, []);
}
