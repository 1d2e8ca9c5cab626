/*
 * Finds the title and the explanation for the guide's current scene and picks the language. Both
 * lookups first go through the situations that override a stage, such as a pause or a card that
 * has to be opened, and then fall back to a table keyed by stage. The order of those checks
 * decides which text wins when several hold. pickText is called when the text is asked for, so a
 * change of language shows once the calling component renders again.
 */
import { pickText } from "#engine/language/language-store.ts";
import { guidePrefillPrompt } from "#ui/composer/guide/guide-prompts.ts";
import { type GuideScene, needsList, type OnboardingStage } from "../guide-scene.ts";

/**
 * The order counts: pairs are spread into pickText, Chinese first and English second.
 */
type Text = readonly [chinese: string, english: string];

/**
 * sendReady is passed separately because it comes from the placement of the guide on the page and
 * not from the scene.
 */
export const coachTitle = (scene: GuideScene, hasFailed: boolean, sendReady: boolean): string =>
  pickText(...titleOf(scene, hasFailed, sendReady));

const titleOf = (scene: GuideScene, hasFailed: boolean, sendReady: boolean): Text => {
  // No answer is on its way that the stage's own title could speak of.
  if (scene.paused || hasFailed) return ["指引在这里等你", "Your guide is paused"];
  // Stands before sendReady: while the card still has to be opened, its composer is not what the
  // user should look for. If both hold, the title asks for the card.
  if (scene.needsOpenCard) return ["点击卡片，继续追问", "Open the card to continue"];
  // Overrides the stage's own title. In "compose" it replaces "Start a new canvas" with "Click the
  // Send button" as soon as sendReady is true.
  if (sendReady) return ["点击发送按钮", "Click the Send button"];
  if (needsList(scene)) return ["打开画布列表", "Open your canvas list"];
  // Only tool step 6 has its own title and explanation. The other tool steps share those of the
  // stage.
  if (scene.stage === "tools" && scene.toolStep === 6) return ["高级模式", "Advanced mode"];
  return titles[scene.stage];
};

/**
 * The Record type asks for an entry for each stage, so a new OnboardingStage does not compile
 * until it has a title here and an explanation below. The lookup in titleOf has no fallback and
 * relies on that.
 */
const titles: Readonly<Record<OnboardingStage, Text>> = {
  compose: ["开始一个新画布", "Start a new canvas"],
  response: ["等待第一条回答", "Waiting for your first answer"],
  "close-detail": ["关闭卡片详情", "Close card details"],
  read: ["紫色表示新回答尚未阅读", "Purple means a new, unread answer"],
  followup: ["先沿一个方向追问", "Follow one direction first"],
  "fork-wait": ["第一条思路正在展开", "Your first direction is taking shape"],
  select: ["回到最初的方框，试试分叉", "Return to the first card to branch"],
  branch: ["从同一个起点，问另一个方向", "Ask a different question from the same card"],
  "branch-wait": ["正在生成另一条分支", "Your second branch is taking shape"],
  finish: ["一个起点，两条分支", "One starting point, two branches"],
  "canvas-list": ["画布列表", "Your canvas list"],
  "activity-box": ["动态框 · Activity box", "Activity box"],
  "search-box": ["搜索框 · Search box", "Search box"],
  "local-search": ["搜索当前画布", "Search this canvas"],
  tools: ["输入框里的常用工具", "Your composer tools"],
};

/**
 * Takes no sendReady: when the message is ready to send, the title changes and the explanation
 * stays as it was.
 */
export const coachExplanation = (scene: GuideScene, hasFailed: boolean): string =>
  pickText(...explanationOf(scene, hasFailed));

/**
 * Follows the order of titleOf, but tells more cases apart. A pause and a failed answer share one
 * title and get different explanations here. A wrong card has an explanation but no title of its
 * own, so the stage's title stays above it.
 */
const explanationOf = (scene: GuideScene, hasFailed: boolean): Text => {
  // Comes first, since the advice further down speaks of cards that may be gone or on another
  // canvas.
  if (scene.paused) {
    return [
      "你切换了画布或移除了刚才的方框。回到原画布继续，或从新画布重新开始指引。",
      "You changed canvases or removed the card. Return to the original canvas, or restart the guide in a new canvas.",
    ];
  }
  if (scene.needsOpenCard) {
    return [
      "点击带蓝色波纹的卡片，打开详情和输入框后继续追问。",
      "Tap the card with the blue ripples to open its details and composer, then continue the conversation.",
    ];
  }
  // Wins over a failed answer when both hold: a retry has to start from the right card.
  if (scene.wrongCardSelected) {
    return [
      "请回到画布，重新点选刚才的方框，再输入下一条消息。",
      "Return to the canvas and select your original card before sending the next message.",
    ];
  }
  // Covers an answer that was cancelled as well as one that ended in an error, since Coach sets
  // hasFailed for both.
  if (hasFailed) {
    return [
      "回答未完成，请检查 App 中的提示并重试。指引会等待成功的回答。",
      "The answer did not finish. Check the app’s message and retry. The guide will wait for a successful answer.",
    ];
  }
  // The text of "canvas-list" says "saved here", which makes sense only with the list in view.
  // Until then this one explains how to open it.
  if (needsList(scene)) {
    return [
      "从左侧箭头旁向右滑向屏幕中间，打开画布列表。也可以直接点击左侧箭头。",
      "Swipe right from beside the left arrow toward the middle of the screen to open your canvas list. You can also tap the left arrow.",
    ];
  }
  if (scene.stage === "tools" && scene.toolStep === 6) {
    return [
      "在设置 → Chat 中开启，即可调整模型支持的推理强度。",
      "Enable it in Settings → Chat to adjust reasoning effort on supported models.",
    ];
  }
  return explanations[scene.stage]();
};

/**
 * Functions and not finished pairs, because "followup" and "branch" ask for their prompt when the
 * text is shown. Finished pairs would fix that prompt once, when the module loads.
 */
const explanations: Readonly<Record<OnboardingStage, () => Text>> = {
  compose: () => [
    "这里是新建画布的入口。教程期间固定使用 Chat。选择可用模型，输入第一个问题并发送，App 就会创建新画布。已有对话仍保留在画布列表里。",
    "This is the new canvas composer. This guide stays in Chat. Choose an available model, then send your first question to create a canvas. Your existing conversations stay in the canvas list.",
  ],
  response: () => [
    "回答结束后，在下面追问一个你感兴趣的方向。随后我们会回到这个起点，再探索另一条思路。",
    "Once the answer finishes, ask a follow-up below. Then we’ll return to this starting point to explore another direction.",
  ],
  "close-detail": () => [
    "点击详情右上角高亮的关闭按钮，或在详情上向右滑动，回到画布。以后教程会自动收起详情。",
    "Tap the highlighted Close button at the top right, or swipe right on the details to return to the canvas. The guide will close details automatically after this.",
  ],
  // CoachAction offers no Next in this stage, so the text has to name the click that leads on.
  read: () => [
    "紫色边框表示刚完成、尚未阅读，Activity 里也有记录。点击画布中的紫色卡片阅读，再继续追问。",
    "Purple marks a newly completed, unread answer, also listed in Activity. Click the purple card on the canvas to read it, then ask a follow-up.",
  ],
  followup: () => {
    // The text quotes the prompt it says is waiting in the composer, so take it from
    // guidePrefillPrompt and do not write it out here. The same question goes into both languages,
    // of which one is shown.
    const question = guidePrefillPrompt("followup");
    return [
      `已在输入框准备好“${question}”。读完回答后，可以直接发送或修改问题，先了解它的工作原理。`,
      `“${question}” is ready in the composer. Read the answer, then send it or edit the question to explore how it works.`,
    ];
  },
  "fork-wait": () => [
    "回答完成后，详情会自动收起。下一步回到最初的方框，探索另一个方向。",
    "When this answer finishes, the guide will close its details automatically. Next, return to the original card to explore another direction.",
  ],
  // When the card is out of view, Coach adds a line on panning and zooming below this text.
  select: () => [
    "点击画布中最初的概念介绍方框，从那里问应用，就会产生另一条分支。",
    "Click the original overview card on the canvas. Ask about applications from there to create another branch.",
  ],
  branch: () => {
    // Same pattern as "followup", with the prompt for the second direction.
    const question = guidePrefillPrompt("branch");
    return [
      `已准备好“${question}”，你也可以修改。发送后，工作原理和实际应用会成为两条独立分支，共享最初的概念介绍。`,
      `“${question}” is ready to send or edit. How it works and where it is used become separate branches from the same overview.`,
    ];
  },
  "branch-wait": () => [
    "第二个问题从原来的方框出发，不会接在第一条分支后面。回答完成后，就有了两条并列分支。",
    "Your second question starts from the original card, not from the end of the first branch. Once the answer finishes, you’ll have two parallel branches.",
  ],
  // Nothing is asked of the user here. CoachAction shows Next, so the text may simply explain the
  // picture.
  finish: () => [
    "最初的方框现在连着两条分支。现在可以看清它们从同一个起点展开。点任意旧方框，都可以换一个方向继续；已有分支会保留。",
    "Your original card now connects to two branches. See how both directions share the same starting point. Select any earlier card to explore another direction while keeping your existing branches.",
  ],
  "canvas-list": () => [
    "这里保存所有画布，可以滚动查看。教学期间暂不能切换、新建或搜索其他画布；结束指引后，点击列表即可回到已有对话。",
    "All your canvases are saved here. Scroll to browse. Switching, creating, and searching canvases are paused during the guide; afterwards, select a canvas to return to its conversation.",
  ],
  "activity-box": () => [
    "点击全局 Activity 查看所有画布的动态；当前画布的 Activity 只显示本画布动态。",
    "Click global Activity for updates across all canvases. Local Activity shows only this canvas.",
  ],
  "search-box": () => [
    "点击全局 Search 搜索所有画布；画布上的 Search 只搜索当前画布。",
    "Click global Search to search all canvases. Local Search searches only this canvas.",
  ],
  "local-search": () => [
    "这里的 Search 只搜索当前画布。刚才侧栏里的全局 Search 则搜索全部画布。",
    "This Search button searches only the current canvas. Global Search in the sidebar searches all canvases.",
  ],
  // Serves the tool steps other than 6, which explanationOf answers before it reaches this table.
  tools: () => ["按编号查看各个输入工具的用途。", "Match each numbered explanation to its composer control."],
};
