import { projectPath } from "../home/home-folder.ts";

/** A conversation with an agent that took place at the computer itself. */
export interface PastSession {
  readonly id: string;
  readonly title: string;
  readonly directory: string;
  readonly updatedAt: number;
  readonly isArchived: boolean;
  readonly source: "cli" | "app";
  readonly messages: readonly PastMessage[];
  /** It still runs, and cannot be taken over. */
  readonly isRunning: boolean;
}

export interface PastMessage {
  readonly role: "user" | "activity" | "assistant";
  readonly text: string;
}

const count = 60;
const hour = 3_600_000;
const topics = ["the tide table", "the gate", "the lights", "the winter timetable", "the harbour log"];

/** The latest first. The second still runs, and the third is long. */
export const pastSessions: readonly PastSession[] = Array.from({ length: count }, (_, index) => {
  const topic = topics[index % topics.length];
  const turns = index === 2 ? 100 : 1 + (index % 4);
  return {
    id: `00000000-0000-4000-8000-${String(index + 1).padStart(12, "0")}`,
    title: `Work on ${topic}, part ${count - index}`,
    directory: projectPath,
    updatedAt: Date.now() - index * 7 * hour,
    isArchived: index % 10 === 9,
    source: index % 6 === 5 ? "app" : "cli",
    isRunning: index === 1,
    messages: Array.from({ length: turns }, (_, turn): readonly PastMessage[] => [
      { role: "user", text: `Question ${turn + 1} about ${topic}` },
      { role: "activity", text: "$ cat src/tides.py" },
      { role: "assistant", text: `Answer ${turn + 1}. This conversation is **emulated**.` },
    ]).flat(),
  };
});

export const findSession = (id: string | undefined): PastSession => {
  const session = pastSessions.find((known) => known.id === id);
  if (!session) throw new Error("Session not found");
  return session;
};

/** One page of a list, and where the next one begins; null after the last. */
export const pageOf = <Item>(items: readonly Item[], offset: number, size = 20) => ({
  page: items.slice(offset, offset + size),
  next: offset + size < items.length ? offset + size : null,
});
