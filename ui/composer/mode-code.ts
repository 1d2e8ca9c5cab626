import { type ComponentType, useEffect, useState } from "react";
import { createStore, useStore } from "zustand";
import { memoizeSuccess } from "#engine/shared/async.ts";
import { setBanner } from "#ui/store/app-store.ts";
import { cleanErrorMessage } from "#ui/store/error-text.ts";
import { ChatComposer } from "./chat/chat-composer.tsx";
import type { ExecutionMode } from "./draft/canvas-facts.ts";
import type { ComposerPlace } from "./parts/composer-frame.tsx";

/** What the composer shows in a mode. */
export interface ModeCode {
  readonly View: ComponentType<ComposerPlace>;
  /** Shows nothing. It runs for as long as the canvas is in this mode, also while the composer is folded or out of sight. */
  readonly Follower?: ComponentType;
}

/** The agents' code comes with their first use. */
const loaders: Partial<Record<ExecutionMode, () => Promise<ModeCode>>> = {
  codex: memoizeSuccess(async () => {
    const { CodexComposer, CodexFollower } = await import("./codex/codex-composer.tsx");
    return { View: CodexComposer, Follower: CodexFollower };
  }),
  "claude-code": memoizeSuccess(async () => {
    const [{ ClaudeComposer }, { ClaudeFollower }] = await Promise.all([
      import("./claude/claude-composer.tsx"),
      import("./claude/claude-follower.tsx"),
    ]);
    return { View: ClaudeComposer, Follower: ClaudeFollower };
  }),
};

type LoadedModes = Partial<Record<ExecutionMode, ModeCode>>;

const loadedModes = createStore<LoadedModes>(() => ({ chat: { View: ChatComposer } }));

/** Until it is there, that of the mode before. */
export const useModeCode = (mode: ExecutionMode): ModeCode | undefined => {
  const code = useStore(loadedModes, (modes) => modes[mode]);
  const [shown, setShown] = useState(code);
  if (code && code !== shown) setShown(code);
  useEffect(() => void loadMode(mode), [mode]);
  return code ?? shown;
};

const loadMode = async (mode: ExecutionMode): Promise<void> => {
  try {
    const code = await loaders[mode]?.();
    if (code) loadedModes.setState({ [mode]: code });
  } catch (error) {
    setBanner(cleanErrorMessage(error));
  }
};
