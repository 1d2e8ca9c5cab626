/*
 * Checks translateErrorText with plain text in and out, so the expected wording rests on the
 * failure tables and the pair pattern together. The first table holds failures stored in Chinese
 * alone, the second holds texts that are in English or carry both languages. Every row is run once
 * for each language.
 */
import { expect, test } from "vitest";
import { translateErrorText } from "./translate-error.ts";

// An attachment's name may contain a closing quote and even the words of the sentence:
// “说明”已损坏.pdf” has to come through whole, so the name must run to the last quote that fits.
test.each([
  [
    "a failure around another one",
    "账号会话暂时无法恢复：无法读取本机 API Key 安全存储 [osError]；登录凭据已保留，将自动重试",
    "Your account could not be restored yet: Unable to read local API key secure storage [osError]; your sign-in is kept, and this will be tried again automatically",
  ],
  [
    "a value with words of the sentence in it",
    "附件“说明”已损坏.pdf”已损坏，请重新添加",
    "The attachment “说明”已损坏.pdf” is damaged. Add it again.",
  ],
  ["what stands against a file", "a.pdf:PDF 超过 16MB", "a.pdf: PDF exceeds 16 MB"],
  [
    "the longer of two that begin alike",
    "该方框正在等待删除，请先撤销或完成删除",
    "This card is about to be deleted. Undo or finish the deletion first.",
  ],
  ["a failure with the words of a shorter one", "arXiv PDF 超过 16MB 限制", "The arXiv PDF exceeds 16 MB"],
  ["an unknown text", "未曾见过的原因", "未曾见过的原因"],
])("%s, in English", (_name, text, english) => {
  expect(translateErrorText(text, "en")).toBe(english);
  // These rows have no English half to cut away, so a Chinese reader gets the stored text back
  // unchanged, known or not.
  expect(translateErrorText(text, "zh-CN")).toBe(text);
});

// A reason behind ": " belongs to both halves, as "HTTP 500" shows, while a bracket behind the
// English goes with the English. The file name "b / c.png" survives in both languages because no
// Chinese stands before its slash.
test.each([
  ["附件上传失败 / Attachment upload failed: HTTP 500", "附件上传失败: HTTP 500", "Attachment upload failed: HTTP 500"],
  [
    "Could not send: 请重试 (a) / Try again (Remote Agent: Invalid image)",
    "Could not send: 请重试 (a)",
    "Could not send: Try again (Remote Agent: Invalid image)",
  ],
  ["请先登录 Mossferry 账号 / Sign in to Mossferry", "请先登录 Mossferry 账号", "Sign in to Mossferry"],
  ["Account changed", "账号已切换", "Account changed"],
  [
    "OAuthSessionRefreshError: Unable to reach the OAuth token endpoint",
    "暂时无法连接服务，请检查网络连接后重试。",
    "Unable to connect to the service. Check your internet connection and try again.",
  ],
  ["OAuth refresh failed with HTTP 503", "登录会话刷新失败（HTTP 503）", "OAuth refresh failed with HTTP 503"],
  [
    "2 个云端附件大小或内容异常，请在保留原图的设备上打开应用并同步，应用会尝试自动恢复。文字和其他附件仍正常同步。\n2 cloud attachment(s) need restoration. Open and sync the device with the original file to attempt automatic recovery. Text and other attachments still sync.\n甲.png\nb / c.png",
    "2 个云端附件大小或内容异常，请在保留原图的设备上打开应用并同步，应用会尝试自动恢复。文字和其他附件仍正常同步。\n甲.png\nb / c.png",
    "2 cloud attachment(s) need restoration. Open and sync the device with the original file to attempt automatic recovery. Text and other attachments still sync.\n甲.png\nb / c.png",
  ],
])("gives the reader's half of %s", (text, chinese, english) => {
  expect(translateErrorText(text, "zh-CN")).toBe(chinese);
  expect(translateErrorText(text, "en")).toBe(english);
});
