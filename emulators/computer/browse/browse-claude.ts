/*
 * Answers what a phone asks of the Claude Code side, one kind of request per case. Sessions come
 * from the fixed list of past sessions, mentions from the home folder, commands from the panels,
 * and context and usage from the texts below. Each case wraps its result in a field of its own,
 * except that usage shares `context`.
 */
import type { ClaudeBrowseRequest } from "#engine/remote/commands/claude-commands.ts";
import { type HomeFolder, projectPath } from "../home/home-folder.ts";
import type { ClaudePanels } from "../panels/claude-panels.ts";
import { findReferences } from "./find-references.ts";
import { findSession, type PastSession, pageOf, pastSessions } from "./past-sessions.ts";

interface ClaudeSide {
  readonly home: HomeFolder;
  readonly panels: ClaudePanels;
  readonly isOdd: boolean;
}

/** What the Claude Code side of the computer knows. */
export const browseClaude = async (request: ClaudeBrowseRequest, { home, panels, isOdd }: ClaudeSide) => {
  const { kind, offset = 0, directory = projectPath, query = "", all } = request;
  switch (kind) {
    case "sessions": {
      // With 60 sessions and pages of 20, the offsets are 0, 20 and 40. At 40 the sum is 60, no
      // longer below the count, so `next` is null.
      const { page, next } = pageOf(pastSessions, offset);
      return { sessions: page.map(describe), nextOffset: next };
    }
    case "session": {
      const session = findSession(request.sessionId);
      const { page, next } = pageOf(session.messages, offset);
      return { session: describe(session), messages: page, nextOffset: next };
    }
    case "mentions": {
      // The search also yields apps, tools and browsers, which are left out here; the warnings
      // pass unchanged.
      const { items, warnings } = await findReferences(home, { directory, query, isOdd });
      return {
        catalog: { items: items.filter((item) => ["file", "directory", "skill"].includes(item.kind)), warnings },
      };
    }
    case "command":
      if (isOdd) return { command: { links: [{ label: "A page", url: "javascript:alert(1)" }] } };
      // Without a command the panels are not asked.
      return { command: request.command && (await panels(request.command, directory)) };
    case "context":
      return { context: all ? `${contextReport}\n\n${contextDetails}` : contextReport };
    default:
      // Reached by any kind not named above.
      return { context: usageReport };
  }
};

const describe = ({ id, title, directory, updatedAt }: PastSession) => ({ id, title, directory, updatedAt });

const contextReport = `Context (emulated): 23k / 200k tokens (12%)

Messages       14k
System tools    6k
Memory files    3k`;

const contextDetails = `Bash 2k · Edit 1k · Read 1k · Write 1k · Glob 1k
AGENTS.md 3k`;

const usageReport = `Usage (emulated)

This session   12%   resets at 18:00
This week      40%   resets on Monday`;
