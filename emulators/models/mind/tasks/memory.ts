/*
 * Plays the model behind a chat memory by matching keywords. A prompt holding a store and a new
 * message gets the ids of related memories; one holding a finished turn and a scope gets the
 * memories to add, update and remove. Both kinds are told apart by their Chinese section marks, so
 * these must stay as the prompts write them.
 */
import { fieldsOf, listOf, parseJson, textOf } from "../../read-json.ts";
import { keywords, languageOf, sentencesOf, sharedKeywords } from "../language.ts";
import { isQuestion } from "../recall.ts";

interface Memory {
  readonly id: string;
  /** Summary, content and project in one. */
  readonly words: string;
}

/** Answers the two prompts of the chat memory in the JSON they ask for. Null for any other prompt. */
export const memoryAnswer = (prompt: string): string | null => {
  // Both marks must be present, in this order; otherwise the prompt is tried as the second kind.
  const store = between(prompt, "记忆库(JSON):", "用户新消息:");
  if (store !== null) return JSON.stringify({ ids: relevant(readMemories(store), after(prompt, "用户新消息:")) });
  const scope = /本次仅处理 scope=(canvas|project|user)/.exec(prompt)?.[1];
  const turn = between(prompt, "本轮对话:", "本次仅处理 scope=");
  if (!scope || turn === null) return null;
  // Takes only what the user said, up to the assistant's line, so that the assistant's own words
  // are not kept as facts.
  const said = /用户[:：]\s*([\s\S]*?)\n助手[:：]/.exec(turn)?.[1] ?? turn;
  return JSON.stringify(changes(scope, said, readMemories(after(prompt, "现有记忆(JSON):"))));
};

/**
 * One shared keyword is enough, and the ids keep the order of the store.
 */
const relevant = (memories: readonly Memory[], message: string): readonly string[] =>
  memories.filter((memory) => sharedKeywords(memory.words, message) > 0).map(({ id }) => id);

/** Only what a person says about themselves, a named project or the task's next steps is worth keeping. */
const worthKeeping: Readonly<Record<string, RegExp>> = {
  user: /\bI (?:(?:am|'m) (?:an? |from |\d|allergic|vegetarian|vegan)|prefer|like|love|hate|live|work|speak|always|never|usually|can't eat|don't eat)\b|\bmy (?:name|job|wife|husband|son|daughter|favou?rite)\b|我(?:是|叫|喜欢|偏好|讨厌|住|在.{1,12}工作|不吃|对.{1,8}过敏|一向|总是|从不|习惯)/i,
  project: /\bproject [A-Z“"]|\b(?:our|the) (?:app|service|product|team|repository)\b|项目|我们(?:的|用|团队)/i,
  canvas:
    /\b(?:we (?:decided|agreed|will)|let's (?:go with|take|use)|to-?do|next step|deadline|by (?:monday|tuesday|wednesday|thursday|friday))\b|决定|定为|就用|待办|下一步|截止/i,
};

const changes = (scope: string, said: string, known: readonly Memory[]) => {
  // Once a request to forget hits a known memory, the filter below lets no fact through, so the
  // same turn only removes.
  const forgotten = /(?:forget|no longer true)\b|忘掉|忘了|不再/i.test(said)
    ? known.filter((memory) => sharedKeywords(memory.words, said) > 0)
    : [];
  const facts = sentencesOf(said)
    .filter((sentence) => worthKeeping[scope]?.test(sentence) && !isQuestion(sentence) && !forgotten.length)
    .slice(0, 3);
  const add: unknown[] = [];
  const update: unknown[] = [];
  for (const fact of facts) {
    const content = languageOf(fact) === "zh" ? `用户说：${fact}` : `The user said: ${fact}`;
    // Spreading counts code points, so the cut at 120 never splits a surrogate pair.
    const summary = [...fact].slice(0, 120).join("");
    // More than half of the fact's keywords must be shared: of six, four are enough and three are
    // not.
    const older = known.find((memory) => sharedKeywords(memory.words, fact) * 2 > keywords(fact).size);
    // A fact already stored word for word causes no change at all.
    if (older?.words.includes(fact)) continue;
    if (older) update.push({ id: older.id, summary, content });
    else add.push({ summary, content, scope, ...(scope === "project" ? { project: projectIn(fact) } : {}) });
  }
  return { add, update, remove: forgotten.map(({ id }) => id) };
};

/**
 * "project Harbor is late" gives "Harbor". Only one of the two groups can match, hence the search
 * for the one that is filled.
 */
const projectIn = (fact: string): string =>
  /\bproject ["“]?([\w-]+)|项目[“"「]?([\p{Script=Han}\w-]{1,12})/iu.exec(fact)?.slice(1).find(Boolean) ?? "main";

/**
 * The end is looked for from the start mark on, so an earlier copy of it does no harm.
 */
const between = (text: string, start: string, end: string): string | null => {
  const from = text.indexOf(start);
  const to = text.indexOf(end, from);
  return from < 0 || to < 0 ? null : text.slice(from + start.length, to).trim();
};

const after = (text: string, mark: string): string => text.slice(text.lastIndexOf(mark) + mark.length).trim();

const readMemories = (json: string): readonly Memory[] =>
  listOf(parseJson(json))
    .map(fieldsOf)
    .map(({ id, summary, content, project }) => ({
      id: textOf(id),
      words: [summary, content, project].map(textOf).join(" "),
    }));
