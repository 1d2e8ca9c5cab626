import { createStore, useStore } from "zustand";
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
  /** Their computers may go on listing them for a while. */
  readonly resolvedIds: ReadonlySet<string>;
}

export const questionStore = createStore<QuestionState>(() => ({ entries: new Map(), resolvedIds: new Set() }));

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

/** Keeps it in front, whatever else is asked. */
export const turnToQuestion = (id: string): void => {
  if (appStore.getState().userInputFocusId !== id) appStore.setState({ userInputFocusId: id });
};
