import { useSelector } from "react-redux";
import { isPotentialHomePath } from "#shared/state/navigation.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { loadOnFirstUse } from "../../base/window/load-on-first-use.tsx";
import { windowId } from "../../base/window/window-identity.ts";

const BubbleSurvey = loadOnFirstUse(async () => (await import("./bubble-survey.tsx")).BubbleSurvey);

/** The survey shows in the first window that is on a vault screen, and so never over a terminal. */
const isShownHere = ({ customerExperience, navigation }: RootState) =>
  customerExperience.isCESVisible &&
  isPotentialHomePath(navigation.localPath) &&
  navigation.global.find(({ path }) => isPotentialHomePath(path))?.windowId === windowId();

export const SurveyHost = () => useSelector(isShownHere) && <BubbleSurvey />;
