import { useLanguage } from "#engine/language/use-language.ts";
import { HelpPopover } from "../controls/help-popover.tsx";

export const MemoryHelp = () => {
  const { t } = useLanguage();
  return (
    <HelpPopover label={t("记忆方式说明", "About memory modes")}>
      <p>
        {t(
          "Mossferry（Beta）会把值得保留的信息分到三层：",
          "Mossferry (Beta) saves useful information in three layers:",
        )}
      </p>
      <ul>
        <li>
          {t(
            "Canvas 短期记忆：当前任务的进展、临时决定和待办。仅在当前画布使用，该画布的所有分支共享。",
            "Canvas short-term memory: task progress, temporary decisions and next steps. Shared by all branches of this canvas, but not other canvases.",
          )}
        </li>
        <li>
          {t(
            "项目长期记忆：项目背景、约定和持续有效的决定。AI 根据话题判断关联项目；其他画布聊到同一项目时，也会读取相关记忆，不需要手动绑定项目。",
            "Project long-term memory: project background, conventions and lasting decisions. AI identifies the related project from the topic. Other canvases can retrieve relevant facts about that project without manual project binding.",
          )}
        </li>
        <li>
          {t(
            "用户全局长期记忆：跨项目通用的个人偏好，例如语言、回答风格。任何画布都可在相关时使用。",
            "User-global long-term memory: preferences that apply across projects, such as language and response style. Available in any canvas when relevant.",
          )}
        </li>
      </ul>
      <p>
        {t(
          "每轮由所选记忆模型判断保存到哪一层；读取时先检索摘要，再加载相关正文，不会把全部记忆塞进对话。项目和用户记忆可从任何画布更新。删除画布节点不会删除已保存的记忆；“短期”指仅限当前画布，并不代表自动过期。",
          "Each turn, the selected memory model decides where useful facts belong. Retrieval searches summaries first and loads only relevant details, rather than injecting every memory. Project and user memories can be updated from any canvas. Deleting canvas nodes preserves saved memories; “short-term” means canvas-local, not automatic expiry.",
        )}
      </p>
    </HelpPopover>
  );
};
