import { useEffect, useReducer, useState } from "react";
import { flushSync } from "react-dom";
import { nextTask } from "#engine/shared/async.ts";
import { readOn, unread } from "../parsing/answer-pieces.ts";
import { type AnswerTree, answerTree } from "../parsing/answer-tree.ts";
import { parserText } from "../parsing/math-text.ts";

/**
 * The text parsed as far as there was time for. The usual case, a short text or a few more words, is done within the
 * same rendering; the rest follows in further tasks, between which the page draws and takes input.
 */
export const useAnswerTree = (text: string, isGrowing: boolean): AnswerTree => {
  const [reader] = useState(createReader);
  const [, redraw] = useReducer((count: number) => count + 1, 0);
  const { tree, waitMs } = reader.read(text, isGrowing);

  useEffect(() => {
    if (waitMs === null) return undefined;
    if (waitMs === 0) return awaitTurn(redraw, tree.blocks.length === 0);
    const timer = setTimeout(redraw, waitMs);
    return () => clearTimeout(timer);
  });

  return tree;
};

/** Drawing takes several times as long as parsing, and comes on top. */
const parsingMs = 4;
/** Of the time that a growing text takes to parse, so many times are left to others before it is parsed again. */
const restFactor = 3;
/** A longer text is set over several tasks anyway, and leaves the first to the panel that opens around it. */
const longText = 5_000;

const createReader = () => {
  let written = "";
  let text = "";
  let reading = unread;
  let tree = answerTree(unread);
  let restsUntil = 0;
  let isNew = true;
  let wasGrowing = false;

  /** `waitMs` tells when to ask again; it is null when the tree is that of the whole text. */
  const read = (latest: string, isGrowing: boolean): { readonly tree: AnswerTree; readonly waitMs: number | null } => {
    // The end of a turn changes much of the page in one task. The last words come in the next.
    const hasJustEnded = wasGrowing && !isGrowing;
    wasGrowing = isGrowing;
    if (latest !== written) text = parserText(latest);
    written = latest;
    const isDone = (): boolean => reading.complete && reading.text === text;
    if (isDone()) return { tree, waitMs: null };

    const start = performance.now();
    if (start < restsUntil) return { tree, waitMs: restsUntil - start };
    const standsBack = hasJustEnded || (isNew && text.length > longText);
    isNew = false;
    if (standsBack || !taskHasTime(start))
      return { tree: reading === unread ? { ...tree, unreadLength: text.length } : tree, waitMs: 0 };
    do reading = readOn(reading, text);
    while (!isDone() && performance.now() - start < parsingMs);
    tree = answerTree(reading);
    if (!isDone()) return { tree, waitMs: 0 };
    restsUntil = start + (performance.now() - start) * (1 + restFactor);
    return { tree, waitMs: null };
  };

  return { read };
};

/** All answers that are drawn in one task share it. */
const taskMs = 20;
let taskStart: number | null = null;

const taskHasTime = (now: number): boolean => {
  if (taskStart === null) {
    taskStart = now;
    void nextTask().then(() => {
      taskStart = null;
    });
  }
  return now - taskStart < taskMs;
};

let waiting: readonly (() => void)[] = [];
let serving = false;

/** Answers take turns, one to a frame; one that shows nothing yet goes first. Returns the function that leaves the queue. */
const awaitTurn = (redraw: () => void, urgent: boolean): (() => void) => {
  waiting = urgent ? [redraw, ...waiting] : [...waiting, redraw];
  if (!serving) void serve();
  return () => {
    waiting = waiting.filter((other) => other !== redraw);
  };
};

const serve = async (): Promise<void> => {
  serving = true;
  while (waiting.length > 0) {
    // Several pieces laid out in one frame would make a long one.
    await new Promise(requestAnimationFrame);
    await nextTask();
    const [next, ...others] = waiting;
    waiting = others;
    if (next) flushSync(next);
  }
  serving = false;
};
