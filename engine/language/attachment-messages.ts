/*
 * Turns a stored Chinese refusal into English by running it through an ordered table of patterns,
 * where the first match supplies both the search and the replacement. Other languages, and texts
 * that no pattern matches, come back unchanged.
 */
import type { Language } from "#engine/shared/language-choice.ts";

/** What is said against a file or a paper is kept in Chinese. This gives it in the reader's language; unknown texts stay. */
export const translateAttachmentMessage = (text: string, language: Language): string => {
  // `row` is false for a language other than English and undefined without a match; both lead to
  // the unchanged text.
  const row = language === "en" && refusals.find(([chinese]) => chinese.test(text));
  // The pair is spread as pattern and replacement, so only the matched part changes and a file
  // name before it survives.
  return row ? text.replace(...row) : text;
};

/**
 * `$1` carries over what the pattern captured: “下载 arXiv 论文失败（HTTP 404）” becomes “The arXiv paper
 * could not be downloaded (HTTP 404)”. Patterns without `^` leave room for a file name. A `g` flag
 * would make `test` remember its position between calls and miss matches.
 */
const refusals: readonly (readonly [chinese: RegExp, english: string])[] = [
  // After the name of the file.
  [/:文件内容为空$/, ": the file is empty"],
  [/:仅支持 PNG、JPEG、WebP、GIF 图片或 PDF$/, ": only PNG, JPEG, WebP and GIF images and PDFs are supported"],
  [/:请选择 PNG、JPEG、WebP 或 GIF 图片$/, ": choose a PNG, JPEG, WebP or GIF image"],
  [/:PDF 超过 (\d+)MB$/, ": PDF exceeds $1 MB"],
  [/:图片超过 (\d+)MB$/, ": image exceeds $1 MB"],
  [/:附件合计超过 (\d+)MB$/, ": attachments exceed $1 MB in total"],
  [/:图片内容损坏或无法读取尺寸$/, ": the image is damaged or its size cannot be read"],
  [/:图片像素超过移动端 1600 万限制$/, ": image exceeds 16 megapixels"],
  [/:剪贴板内容不是图片$/, ": the clipboard content is not an image"],
  [/:图片类型与实际内容不一致$/, ": the image is not of the type it claims to be"],

  [/^一次最多添加 (\d+) 个附件$/, "You can add up to $1 files at a time"],
  [/^一次最多添加 (\d+) 张图片$/, "You can add up to $1 images at a time"],

  [/^arXiv 编号格式无效$/, "This is not a valid arXiv ID"],
  [/^arXiv 链接(?:格式|路径)无效$/, "This is not a valid arXiv link"],
  [/^arXiv 链接过长$/, "The arXiv link is too long"],
  [/^只支持不含参数的 (.+) HTTPS 论文链接$/, "Only HTTPS paper links of $1 without parameters are supported"],
  [/^只支持 arXiv 的摘要页或 PDF 链接$/, "Only links to an arXiv abstract page or PDF are supported"],
  [/^下载 arXiv 论文超时，请检查网络后重试$/, "The arXiv download timed out. Check your connection and try again."],
  [/^下载 arXiv 论文失败（(HTTP \d+)）$/, "The arXiv paper could not be downloaded ($1)"],
  [/^arXiv 下载被重定向到非官方或不同论文地址$/, "The arXiv download was redirected to another site or paper"],
  [/^arXiv 返回的内容不是有效 PDF$/, "arXiv did not return a valid PDF"],
  [/^arXiv PDF 超过 (\d+)MB 限制$/, "The arXiv PDF exceeds $1 MB"],
];
