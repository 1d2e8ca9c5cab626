import { pickText } from "#engine/language/language-store.ts";
import type { GuidePrefill } from "#ui/shared/interface-events.ts";

/** The questions that the guide for newcomers puts into an empty field, short in what they ask for and what they cost. */
export const guideFirstPrompt = (): string =>
  pickText(
    "请用一句通俗的话解释什么是 AI Agent，再列出工作原理和用途两个方面，不展开，全文不超过80字。",
    "Explain what an AI agent is in one simple sentence, then name two aspects: how it works and its uses. Keep the entire answer under 50 words; do not expand.",
  );

export const guidePrefillPrompt = (step: GuidePrefill["step"]): string =>
  step === "followup"
    ? pickText(
        "AI Agent 怎样完成任务？用一个简单例子说明，最多两句话、80字。",
        "How does an AI agent complete a task? Use one simple example in no more than two sentences and 50 words.",
      )
    : pickText(
        "AI Agent 在生活中能帮我做什么？只举两个例子，每个一句短话，合计不超过60字。",
        "What can AI agents help with in daily life? Give just two examples, one short sentence each, under 40 words total.",
      );
