import { fieldsOf, listOf, parseJson, textOf } from "../../read-json.ts";
import { languageOf, sharedKeywords } from "../language.ts";
import { findPage } from "../library.ts";
import { subjectOf } from "../subject.ts";

/** Answers the prompts that plan and choose pictures for an answer, in the form they ask for. Null for any other prompt. */
export const mediaAnswer = (prompt: string): string | null => {
  if (prompt.startsWith("Task: MEDIA_PLAN")) return JSON.stringify(planMedia(prompt));
  if (prompt.startsWith("Task: MEDIA_SELECTION")) return selectMedia(prompt);
  return null;
};

const planMedia = (prompt: string) => {
  const message = textOf(field(prompt, "Untrusted user message data"));
  const page = findPage(message, languageOf(message));
  const [known, ...hints] = page?.picture ?? [];
  const required = /^Media requirement: REQUIRED$/m.test(prompt);
  if (!known && !required) return { kind: "none", subjects: [] };
  const anchor = textOf(field(prompt, "Untrusted visual subject context"));
  const replanned = prompt.includes("\nThe previous plan ");
  const entity = known ?? (anchor || subjectOf(message, languageOf(message)));
  // A second plan has to differ from the first, or the search ends: try the subject's last word, its most general part.
  const subject = replanned ? (entity.split(/\s+/).at(-1) ?? entity) : entity;
  const kind = /gif|动图|动画|\banimat/i.test(message) ? "gif" : "image";
  return {
    kind,
    subjects: [
      {
        entity: subject.replace(/^(?:a|an|the)\s+/i, "").slice(0, longestSearch),
        aliases: [],
        depiction: "any",
        hints,
      },
    ],
  };
};

const longestSearch = 80;

const selectMedia = (prompt: string): string => {
  const most = Number(/^Maximum selections: (\d)/m.exec(prompt)?.[1] ?? 1);
  const subject = JSON.stringify(field(prompt, "Planned subject data") ?? "");
  const fitting = listOf(field(prompt, "Untrusted candidate metadata"))
    .map((candidate) => ({
      id: textOf(fieldsOf(candidate).id),
      likeness: sharedKeywords(JSON.stringify(candidate).replaceAll("_", " "), subject),
    }))
    .filter(({ likeness }) => likeness > 0)
    .toSorted((one, other) => other.likeness - one.likeness)
    .slice(0, most);
  return `SELECT\t${fitting.map(({ id }) => id).join(",") || "NONE"}`;
};

/** The JSON value on the line that begins with the label. */
const field = (prompt: string, label: string): unknown => {
  const line = prompt.split("\n").find((candidate) => candidate.startsWith(`${label}: `));
  return line && parseJson(line.slice(label.length + 2));
};
