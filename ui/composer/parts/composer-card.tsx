/*
 * Lays out the composer's header, with the context and the switch between chat and agent, above
 * whatever content it is given. The card's pointer and click handlers run in the capture phase, so
 * they come before those of the controls inside. A locked mode choice leaves the switch out.
 */
import { type ReactNode, useRef } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { useIsSending } from "../draft/draft-store.ts";
import type { ModeChoice } from "../draft/use-execution-mode.ts";
import { announceComposerControls, keepKeyboardOnPointerDown } from "../keyboard/keep-keyboard-open.ts";
import { ExecutionModeSwitch } from "./execution-mode-switch.tsx";
import { useKeptFocus } from "./use-kept-focus.ts";
import "./composer-card.css";

interface ComposerCardProps {
  readonly context: ReactNode;
  readonly modeChoice: ModeChoice;
  readonly children: ReactNode;
}

/** The head that stays whatever stands below it: a field, or why there is none. */
export const ComposerCard = ({ context, modeChoice, children }: ComposerCardProps) => {
  const card = useRef<HTMLDivElement>(null);
  useKeptFocus(card);
  return (
    <div
      ref={card}
      className="composer-card"
      onPointerDownCapture={keepKeyboardOnPointerDown}
      onClickCapture={announceComposerControls}
    >
      <div className="composer-header">
        {context}
        {!modeChoice.locked && <ChatOrAgent {...modeChoice} />}
      </div>
      {children}
    </div>
  );
};

/**
 * Each mode but "chat" counts as an agent. Turning the switch back on chooses `agent`, so from
 * "codex" it goes to "chat" and then to "codex" again. `chatOnly` blocks the Agent side alone,
 * while sending blocks both.
 */
const ChatOrAgent = ({ mode, chatOnly, agent, choose }: ModeChoice) => {
  const { t } = useLanguage();
  const refusal = t(
    "新手指引使用 Chat；结束指引后可切换 Agent。",
    "This guide uses Chat. End the guide to switch to Agent.",
  );
  return (
    <ExecutionModeSwitch
      agent={mode !== "chat"}
      disabled={useIsSending()}
      agentDisabledReason={chatOnly ? refusal : undefined}
      onChange={(isAgent) => choose(isAgent ? agent : "chat")}
    />
  );
};
