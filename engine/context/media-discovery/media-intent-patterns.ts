/**
 * The phrases by which a part of a sentence asks for pictures or declines them. Any one of a table decides.
 *
 * In the tables, two words of English may stand apart by any blanks, and `gap` leaves room for a few characters that end
 * no sentence.
 */

const pattern = (source: string): RegExp => new RegExp(source.replaceAll(" ", String.raw`\s+`), "i");

const gap = (length: number): string => `[^。！？\\n\\r]{0,${length}}?`;
/** A refusal reaches no further than its own clause. */
const shortGap = (length: number): string => `[^。！？，,；;\\n\\r]{0,${length}}?`;
const englishGap = (length: number): string => `[^.!?\\n\\r]{0,${length}}?`;

const picture = "图片|图像|照片|动图|动画|\\bgif\\b|配图|插图|解剖图|示意图";
/** Books and theories are written with the same character. */
export const pictureWord = `(?:${picture}|图(?![书论]))`;
export const realQualifier = "(?:真实|实际|带来源)的?";
const realPicture = `${realQualifier}(?:图片|图像|照片|动图|\\bgif\\b)`;
const englishPicture = "\\b(?:image|picture|photo|gif|illustration|diagram|visual)s?\\b";
const plainPicture = "\\b(?:image|picture|photo|gif|diagram|visual)s?\\b";
const article = "(?:a|an|some|the)";
const adjective = "(?:real|actual|sourced|relevant|helpful|clear)";
const doNot = "do not|don['’]t";

export const visualRequestPatternsZh: readonly RegExp[] = [
  `^(?:(?:请|麻烦|可以|能否|能不能|请你|帮我)\\s*)?(?:用|使用|通过|结合)(?:下|一下|张|一张|一些)?${gap(24)}(?:${realQualifier})?(?:${picture})`,
  "用图[来去]?(?:解释|说明|展示|讲解|回答|理解|表示|画出)",
  `(?:配|加|加入|插入|附|附上|提供|展示|显示|检索|搜索|找|画|绘制|给我看|让我看|看看|看下|看一下|来)(?:下|一下|张|一张|个|一个|一些)?${gap(24)}(?:${realQualifier})?${pictureWord}`,
  realPicture,
  "图解(?!释)|配图说明",
].map(pattern);

export const visualRequestPatternsEn: readonly RegExp[] = [
  `\\b(?:show|find|use|provide|display|search for)(?: me)?(?: ${article})?(?: ${adjective})? ${englishPicture}`,
  `\\b(?:include|add|attach)(?: me)?(?: ${article}(?: ${adjective})?| ${adjective}) ${englishPicture}`,
  `\\b(?:explain|show|illustrate|visuali[sz]e)\\b${englishGap(40)}\\b(?:with|using)\\b${englishGap(16)}\\b(?:image|picture|photo|gif|illustration|diagram)s?\\b`,
].map(pattern);

export const visualRefusalPatterns: readonly RegExp[] = [
  `(?:不要|不用|无需|别|不需要|请勿)${shortGap(24)}(?:${pictureWord}|真实图)`,
  `不(?:加|放|插入|附|附上|提供|展示|显示|使用|用|要|想要)${shortGap(20)}${pictureWord}`,
  "无图",
  "纯文字|只用文字|仅用文字|文字回答|文本回答",
  `\\b(?:no|without|avoid|skip|${doNot})\\b[^.!?;\\n\\r]{0,28}?${plainPicture}`,
  `\\b(?:not (?:show|include|use|add|display|have)|rather not have)\\b[^.!?;\\n\\r]{0,20}?${plainPicture}`,
  "\\b(?:text only|only text)\\b",
].map(pattern);

/** Diagrams made of letters, and those that are written as code. */
const textMedium = "(?:\\bascii\\b|字符|文字|符号|纯文本|文本|\\bmermaid\\b)";
const diagramWord = "(?:示意图|图|\\bdiagram\\b)";
const textDiagram = "\\b(?:ascii art|(?:ascii|text|mermaid) diagram)\\b";

export const textDiagramRequestPatterns: readonly RegExp[] = [
  `(?:请|用|使用|画|绘制|生成|给我|来个|做个)${gap(12)}${textMedium}${gap(8)}${diagramWord}`,
  `${textMedium}\\s*${diagramWord}`,
  `\\b(?:use|draw|make|create|show)\\b${englishGap(20)}${textDiagram}`,
  `${textDiagram}${englishGap(12)}\\b(?:only|please)\\b`,
].map(pattern);

export const textDiagramRefusalPatterns: readonly RegExp[] = [
  `(?:不要|不用|别|不使用|不要使用)${shortGap(12)}${textMedium}`,
  `\\b(?:${doNot}|without|not an?|no)\\b${englishGap(16)}\\b(?:ascii art|(?:ascii|text|mermaid) diagrams?)\\b`,
].map(pattern);

const mermaidSubject =
  "\\b(?:(?:diagram|chart|flowchart|sequence|state|class|graph)s?|code|syntax|render|rendering)\\b";

/** Charts and plans are drawn, not found. Of fishes and birds ("鱼类图片") there are pictures. */
export const localDiagramPatterns: readonly RegExp[] = [
  "\\b(?:uml|plantuml)\\b",
  "流程图|架构图|思维导图|函数图像|柱状图|折线图|饼图|散点图|时序图|状态图|甘特图|拓扑图|电路图|韦恩图|组织结构图|方框图|数据流图|类图(?![片像])|用例图",
  "\\b(?:uml|er|mermaid|plantuml)\\s*(?:图|diagram\\b)",
  "\\b(?:flowchart|mind map|(?:bar|line|pie|gantt|org|organizational) chart|scatter plot)s?\\b",
  "\\b(?:architecture|sequence|state|network topology|circuit|venn|block|data flow|class|use(?:-| )case|uml|er|mermaid|plantuml) diagrams?\\b",
  `\\bmermaid\\b${englishGap(100)}${mermaidSubject}`,
  `${mermaidSubject}${englishGap(100)}\\bmermaid\\b`,
].map(pattern);

export const realImagePatterns: readonly RegExp[] = [
  realPicture,
  "\\b(?:real|sourced) (?:image|picture|photo|gif)s?\\b",
].map(pattern);

export const pictureWordPattern: RegExp =
  /图片|图像|照片|动图|动画|\bgifs?\b|配图|插图|真实图|\b(?:image|picture|photo|visual)s?\b/i;
