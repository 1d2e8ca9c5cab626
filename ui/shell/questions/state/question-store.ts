import { createStore, useStore } from "zustand";
import type { UserInputRequest } from "#ui/store/app-state.ts";
import { appStore } from "#ui/store/app-store.ts";
import { withEntry, withId, withoutEntry } from "#ui/store/immutable-updates.ts";
import { type AnswerDraft, emptyDraft } from "./answer-draft.ts";

/**
 * What the user has done about one set of questions. It outlasts the dialog, which goes while another set is shown, and
 * also while the computer is out of reach.
 */
export interface QuestionEntry {
  readonly draft: AnswerDraft;
  readonly task: "attaching" | "submitting" | null;
  /** Why the last task failed, or a part of it. */
  readonly error: string | null;
  readonly detailsOpen: boolean;
  /** Where the dialog was put; null for its usual place. */
  readonly position: Position | null;
}

/** Of the dialog's top left corner. */
export interface Position {
  readonly x: number;
  readonly y: number;
}

interface QuestionState {
  /** By the id of the set. */
  readonly entries: ReadonlyMap<string, QuestionEntry>;
  /** The set whose dialog shows its head alone. */
  readonly collapsedId: string | null;
  /** Of those that no computer lists now, the time when that was first so. */
  readonly unlistedSince: ReadonlyMap<string, number>;
  /** Their computers may go on listing them for a while. */
  readonly resolvedIds: ReadonlySet<string>;
  /** The computers have been asked since the account came on screen: what is not listed now is not asked any more. */
  readonly isListed: boolean;
}

export const questionStore = createStore<QuestionState>(() => ({
  entries: new Map(),
  collapsedId: null,
  unlistedSince: new Map(),
  resolvedIds: new Set(),
  isListed: false,
}));

export const resetQuestionStore = (): void => questionStore.setState(questionStore.getInitialState(), true);

const untouched: QuestionEntry = { draft: emptyDraft, task: null, error: null, detailsOpen: false, position: null };

export const questionEntry = (id: string): QuestionEntry => questionStore.getState().entries.get(id) ?? untouched;

export const useQuestionEntry = (id: string): QuestionEntry =>
  useStore(questionStore, ({ entries }) => entries.get(id) ?? untouched);

export const changeQuestionEntry = (id: string, change: Partial<QuestionEntry>): void =>
  questionStore.setState(({ entries, resolvedIds }) =>
    resolvedIds.has(id) ? {} : { entries: withEntry(entries, id, { ...questionEntry(id), ...change }) },
  );

export const changeDraft = (id: string, change: Partial<AnswerDraft>): void =>
  changeQuestionEntry(id, { draft: { ...questionEntry(id).draft, ...change } });

/** Nothing is left to do about it here. */
export const resolveQuestion = (id: string): void => {
  questionStore.setState(({ entries, resolvedIds }) => ({
    entries: withoutEntry(entries, id),
    resolvedIds: withId(resolvedIds, id),
  }));
  appStore.setState(({ userInputRequests, userInputFocusId }) => ({
    userInputRequests: userInputRequests.filter((request) => request.id !== id),
    userInputFocusId: userInputFocusId === id ? null : userInputFocusId,
  }));
};

/** How long a computer may be out of reach before it counts as having given up its questions. */
const keptUnlistedMs = 10 * 60_000;

/** Lets go of what was entered for questions that have ended without it: there may be large files among it. */
export const forgetEndedQuestions = (listed: readonly Pick<UserInputRequest, "id">[], now: number): void => {
  const { entries, unlistedSince } = questionStore.getState();
  const listedIds = new Set(listed.map(({ id }) => id));
  const unlisted = [...entries.keys()].filter((id) => !listedIds.has(id));
  if (unlisted.length + unlistedSince.size === 0) return;
  const since = unlisted.map((id) => [id, unlistedSince.get(id) ?? now] as const);
  const ended = new Set(since.flatMap(([id, time]) => (now - time >= keptUnlistedMs ? id : [])));
  questionStore.setState({
    unlistedSince: new Map(since.filter(([id]) => !ended.has(id))),
    ...(ended.size > 0 && { entries: new Map([...entries].filter(([id]) => !ended.has(id))) }),
  });
};

/** The dialog shows all of itself, until the user folds it again. */
export const unfoldQuestion = (): void => questionStore.setState({ collapsedId: null });

/** Keeps it in front, whatever else is asked. */
export const turnToQuestion = (id: string): void => {
  if (appStore.getState().userInputFocusId !== id) appStore.setState({ userInputFocusId: id });
};
