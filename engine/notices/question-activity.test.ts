import { expect, test } from "vitest";
import {
  buildQuestionActivity,
  mergeQuestionActivity,
  pendingQuestionsElsewhere,
  pickQuestionNotice,
  type QuestionSet,
  questionPreviewText,
  resolvedQuestionIds,
} from "./question-activity.ts";

const asked: QuestionSet = {
  id: "set",
  nodeId: "card",
  canvasId: "canvas",
  expiresAt: 100,
  questions: [
    { id: "where", question: " Where \n to? " },
    { id: "password", question: "Password?", isSecret: true },
    { id: "when", question: "When?" },
  ],
};

test("the record of a question set leaves secrets out and keeps answers only once answered", () => {
  const answers = { where: { answers: ["Paris", "by train"] }, password: { answers: ["hunter2"] } };
  expect(buildQuestionActivity(asked, "answered", answers, 5)).toEqual({
    status: "answered",
    updatedAt: 5,
    questions: [{ question: " Where \n to? ", answer: "Paris\nby train" }, { question: "When?" }],
  });
  expect(JSON.stringify(buildQuestionActivity(asked, "skipped", answers, 5))).not.toMatch(/Paris|hunter2/);
  expect(questionPreviewText(asked)).toBe("Where to? · When?");
  expect(questionPreviewText({ questions: [{ id: "x", question: "Password?", isSecret: true }] })).toBeUndefined();
});

test("the record that knows most prevails in any order, cut to what may be stored", () => {
  const question = (text: string, answer?: string) => ({ question: text, ...(answer !== undefined && { answer }) });
  const pending = { status: "pending", updatedAt: 9, questions: [question("a", "not yet")] };
  const answered = {
    status: "answered",
    updatedAt: 1,
    questions: ["a", "b", "c", "d", "e"].map((text) => question(text, "yes")),
  };
  const invalid = [
    null,
    { ...answered, status: "unknown" },
    { ...answered, updatedAt: null },
    { ...answered, questions: 1 },
  ];
  const prevailing = mergeQuestionActivity(pending, ...invalid, answered);
  expect(prevailing).toEqual(mergeQuestionActivity(answered, pending));
  expect(prevailing?.questions.map((item) => item.question)).toEqual(["a", "b", "c", "d"]);
  expect(mergeQuestionActivity(pending)?.questions).toEqual([{ question: "a" }]);
  const long = { ...answered, questions: [question("q".repeat(5_000), "a".repeat(20_000))] };
  expect(mergeQuestionActivity(long)?.questions[0]).toEqual(question("q".repeat(4_000), "a".repeat(16_000)));
});

test("questions wait until they are answered or their time is over", () => {
  const answered = { ...asked, id: "answered", status: "answered" };
  const endless = { ...asked, id: "endless", canvasId: "another", expiresAt: null };
  const sets = [asked, answered, endless];
  expect(pendingQuestionsElsewhere(sets, null, 99)).toEqual([asked, endless]);
  expect(pendingQuestionsElsewhere(sets, "canvas", 99)).toEqual([endless]);
  expect(resolvedQuestionIds([{ ...asked, id: "gone" }], sets, 99)).toEqual(["gone", "answered"]);
  expect(resolvedQuestionIds([], sets, 100)).toEqual(["set", "answered"]);

  expect(pickQuestionNotice(sets, "canvas", "card", "answered")).toBe(answered);
  expect(pickQuestionNotice(sets, "canvas", "another card", null)).toBe(asked);
  expect(pickQuestionNotice([answered], "canvas", "card", null)).toBe(answered);
  expect(pickQuestionNotice(sets, "third", "card", "set")).toBeUndefined();
});
