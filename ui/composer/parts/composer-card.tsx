import type { ReactNode } from "react";
import { useIsSending } from "../draft/draft-store.ts";
import type { ModeChoice } from "../draft/use-execution-mode.ts";
import { announceComposerControls, keepKeyboardOnPointerDown } from "../keyboard/keep-keyboard-open.ts";
import { ExecutionModeSwitch } from "./execution-mode-switch.tsx";
import "./composer-card.css";

interface ComposerCardProps {
  readonly context: ReactNode;
  readonly modeChoice: ModeChoice;
  readonly children: ReactNode;
}

/** The head that stays whatever stands below it: a field, or why there is none. */
export const ComposerCard = ({ context, modeChoice, children }: ComposerCardProps) => (
  <div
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

const ChatOrAgent = ({ mode, agent, choose }: ModeChoice) => (
  <ExecutionModeSwitch
    agent={mode !== "chat"}
    disabled={useIsSending()}
    onChange={(isAgent) => choose(isAgent ? agent : "chat")}
  />
);
