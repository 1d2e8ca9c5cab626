/*
 * Shows the steps that a Codex or Claude Code card has recorded, or a sentence that tells why
 * there are none. The card's facts decide first whether the block appears at all; after that the
 * header sums up the steps, and each row looks up its kind and status in two fixed tables. Fixed
 * labels go through the translator of the language hook, while step titles and the empty sentence
 * use a plain pick function. That function runs during a render, so the components that reach it
 * call the hook themselves.
 */
import { memo } from "react";
import { pickText } from "#engine/language/language-store.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import type { ActivityKind, ActivityStatus, AgentActivity } from "#engine/remote/devices/device-records.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import type { ActionIconKind } from "#ui/shared/icons/action-icon-paths.ts";
import { permissionLooks } from "../../card/agent-permissions.ts";
import { isClaudeCodeCard, isCodexCard } from "../../card/card-kinds.ts";
import type { CardFacts } from "../card-selectors.ts";
import "./agent-activity-list.css";

type Text = readonly [chinese: string, english: string];

/**
 * The Record type demands an entry for each activity kind, so a new kind does not compile until it
 * is described here. A null icon makes the row print the name instead, as "MCP" does.
 */
const kinds: Readonly<Record<ActivityKind, { readonly icon: ActionIconKind | null; readonly name: Text }>> = {
  command: { icon: "command", name: ["命令", "Command"] },
  fileChange: { icon: "file", name: ["文件", "File"] },
  webSearch: { icon: "globe", name: ["搜索", "Search"] },
  mcp: { icon: null, name: ["MCP", "MCP"] },
  plan: { icon: "plan", name: ["计划", "Plan"] },
  subagent: { icon: "external", name: ["子 Agent", "Sub-agent"] },
  tool: { icon: "settings", name: ["工具", "Tool"] },
};

interface StateLook {
  readonly icon: ActionIconKind;
  readonly name: Text;
  readonly tone: "sky" | "green" | "red" | "amber";
}

/**
 * The tone ends up in a data-tone attribute. Running steps have the same "sky" as the running
 * count in the header, so the two should change together.
 */
const states: Readonly<Record<ActivityStatus, StateLook>> = {
  running: { icon: "dot", name: ["运行中", "Running"], tone: "sky" },
  completed: { icon: "check", name: ["已完成", "Completed"], tone: "green" },
  failed: { icon: "warning", name: ["失败", "Failed"], tone: "red" },
  declined: { icon: "close", name: ["已拒绝", "Declined"], tone: "amber" },
};

/** What an agent did during a turn. Only the computer that it worked on keeps that. */
export const AgentActivityList = ({ card }: { readonly card: CardFacts }) => {
  const { t } = useLanguage();
  const { agent, delivery } = card;
  // The language hook stands above these returns because React needs the same hooks to run at
  // every render.
  if (!isCodexCard(card) && !isClaudeCodeCard(card)) return null;
  // A card without a delivery passes. One whose delivery is still "sending" shows nothing, even if
  // its status is already "streaming".
  if (delivery && delivery.state !== "sent") return null;
  const activities = agent?.activities ?? [];
  const running = activities.filter(({ status }) => status === "running").length;
  // This stays falsy without an agent or a mode, and the chip is then left out.
  const permission = agent?.permissionMode && permissionLooks[agent.permissionMode];
  return (
    <div className="agent-activity" aria-live="polite">
      <header>
        {t("Agent 活动", "Agent activity")}
        {permission && (
          <span className="chip" data-tone={permission.tone}>
            {t(...permission.name)}
          </span>
        )}
        {activities.length > 0 && <span className="chip figures">{activities.length}</span>}
        {running > 0 && (
          <span className="step-state" data-tone="sky">
            <i className="pulse" />
            {t(`${running} 项运行中`, `${running} running`)}
          </span>
        )}
      </header>
      {activities.length > 0 ? (
        <ul>
          {activities.map((activity, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a computer may give two the same id
            <Step key={index} activity={activity} />
          ))}
        </ul>
      ) : (
        <p>{withoutActivities(card)}</p>
      )}
    </div>
  );
};

/**
 * The memo compares the activity by identity, so a row is drawn again when its activity is another
 * object. A change of language still gets through, since the row has the hook itself.
 */
const Step = memo(({ activity }: { readonly activity: AgentActivity }) => {
  const { t } = useLanguage();
  const { kind, status, detail } = activity;
  const title = stepTitle(activity);
  const { icon, name } = kinds[kind];
  const state = states[status];
  return (
    <li>
      <p>
        <span className="step-kind" title={t(...name)}>
          {icon ? <ActionIcon kind={icon} colorful={icon === "globe"} /> : t(...name)}
        </span>
        <span className="one-line" title={title}>
          {title}
        </span>
        <span className="step-state" data-tone={state.tone}>
          <ActionIcon kind={state.icon} />
          {t(...state.name)}
        </span>
      </p>
      {detail && <code className="select-text">{detail}</code>}
    </li>
  );
});

/** The one activity that the agent's own program names in English whatever the computer's language. */
const stepTitle = ({ id, title }: AgentActivity): string => {
  // Another id gives false and an unknown title gives undefined; both fall back to the title as it
  // came. "Request error" is thus translated under this id only.
  const translated = id === "codex:connection" && connectionTitles.get(title);
  return translated ? pickText(translated, title) : title;
};

/**
 * The lookup needs the whole title, letter for letter, which is why the interruption with and
 * without "; retrying" has an entry each.
 */
const connectionTitles: ReadonlyMap<string, string> = new Map([
  ["Connection interrupted; retrying", "连接中断，正在重试"],
  ["Connection restored", "连接已恢复"],
  ["Connection interrupted", "连接中断"],
  ["Request error", "请求出错"],
]);

/**
 * The order of the cases matters: a streaming card is waiting, whether or not it has an agent
 * record. A card with a record but status "error" gets the pointer to the task status, and only a
 * card with no record is said to have run on another device.
 */
const withoutActivities = (card: CardFacts): string => {
  const engine = isClaudeCodeCard(card) ? "Claude Code" : "Codex Agent";
  if (card.status === "streaming") {
    return pickText(`正在等待 ${engine} 的执行活动…`, `Waiting for activity from ${engine}…`);
  }
  if (card.agent) {
    return card.status === "done"
      ? pickText(`此回复由 ${engine} 完成`, `This response was completed by ${engine}`)
      : pickText(
          "此卡片暂无执行活动记录；任务状态请查看下方提示。",
          "No execution activity is available for this card. See the task status below.",
        );
  }
  return isClaudeCodeCard(card)
    ? pickText(
        "此设备没有该 Claude Code 回复的执行活动记录；活动仅保存在执行设备本机",
        "This device has no execution activity for this Claude Code response; activity stays on the device that ran it.",
      )
    : pickText(
        "此回复来自另一台设备上的 Codex Agent；执行活动仅保存在执行设备本机",
        "This response came from Codex Agent on another device; execution activity stays on that device.",
      );
};
