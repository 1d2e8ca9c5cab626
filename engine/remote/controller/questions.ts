import type { RemoteQuestionSet } from "../devices/question-sets.ts";
import type { ControllerState } from "./controller-state.ts";

/** What agents ask on all computers. Secrets are asked for on the computer alone. */
export const questions = async ({ devices }: ControllerState): Promise<readonly RemoteQuestionSet[]> => {
  const sets = (await devices.read()).flatMap(({ snapshot }) => snapshot.questions ?? []);
  return sets.filter((set) => !set.questions.some(({ isSecret }) => isSecret));
};
