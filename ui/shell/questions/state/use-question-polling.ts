/*
 * Asks for the open questions at a pause of 500 ms and brings the app's list up to date. Each read
 * remembers the list it started from, and a result is dropped if that list has been replaced
 * since.
 */
import { usePolling } from "#ui/shared/requests/use-polling.ts";
import { appStore } from "#ui/store/app-store.ts";
import { shareStructure } from "#ui/store/structural-sharing.ts";
import { forgetEndedQuestions, questionStore } from "./question-store.ts";

/** Keeps the store up with what agents ask. */
export const useQuestionPolling = (): void =>
  usePolling("questions", {
    read: async () => {
      const { userInputRequests: before } = appStore.getState();
      return { before, listed: await api.userInput.list() };
    },
    onResult: ({ before, listed }) => {
      forgetEndedQuestions(listed, Date.now());
      // Some were answered in the meantime: the list is older than that.
      if (appStore.getState().userInputRequests !== before) return;
      // Read after the reply, so sets resolved here do not come back while a computer still lists
      // them.
      const { resolvedIds } = questionStore.getState();
      const userInputRequests = shareStructure(
        before,
        listed.filter(({ id }) => !resolvedIds.has(id)),
      );
      // An unchanged list keeps its identity, which spares subscribers an update.
      if (userInputRequests !== before) appStore.setState({ userInputRequests });
      if (!questionStore.getState().isListed) questionStore.setState({ isListed: true });
    },
    pauseMs: () => 500,
  });
