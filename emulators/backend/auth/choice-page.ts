/*
 * Builds the page on which a person picks an account. Each choice is a submit button named
 * "account" in one form, with an account's id, "new" or "none" as its value, and the sign-in
 * handler acts on that value. Accounts keep the order in which they are passed in.
 */
import { pickLanguage } from "#engine/language/language-store.ts";
import type { Language } from "#engine/shared/language-choice.ts";
import { type Html, html } from "../site/html.ts";
import { pageResponse } from "../site/page.ts";
import type { Account } from "./accounts.ts";

/**
 * The mode changes the title and whether the newcomer stands first or last, not what a press does.
 */
export interface SignInView {
  readonly language: Language;
  readonly mode: "sign-in" | "add-account";
}

/**
 * One press on an account, or on a new one, leads back to the app. The likely choice comes first. The form names no
 * address: it goes where the page came from, also when that lies below a path of somebody else's.
 */
export const choicePage = (accounts: readonly Account[], { language, mode }: SignInView): Response => {
  const say = (chinese: string, english: string): string => pickLanguage(language, chinese, english);
  const known = accounts.map((account) => end(account.id, face(account), account.name, account.email));
  const newcomer = end(
    "new",
    html`<span class="face">${plus}</span>`,
    say("新账号", "New account"),
    say("名字由我们来起", "We make up the name"),
  );
  const isAddition = mode === "add-account";
  const signInTitle =
    known.length > 0 ? say("选择一个账号", "Choose an account") : say("创建你的账号", "Create your account");
  return pageResponse(language, {
    title: isAddition ? say("添加一个账号", "Add an account") : signInTitle,
    text: say("账号只在这台电脑上，无需密码。", "Accounts live on this computer. No password needed."),
    content: html`<form method="post">
<ul class="fork">${isAddition ? [newcomer, ...known] : [...known, newcomer]}</ul>
<button class="later" name="account" value="none">${say("暂不登录", "Not now")}</button>
</form>`,
  });
};

const end = (value: string, picture: Html, name: string, detail: string): Html => html`
<li><button name="account" value="${value}">${picture}<span class="who"><b>${name}</b><small>${detail}</small></span>${arrow}</button></li>`;

/**
 * The first four hex digits of the id set the hue, so an account keeps its colour: "1000" is 4096,
 * and 4096 % 360 gives 136.
 */
const face = ({ id, name }: Account): Html => {
  // Destructuring takes a whole code point, not half a surrogate pair, and an empty name gives "".
  const [initial = ""] = name;
  return html`<span class="face" style="--hue: ${Number.parseInt(id.slice(0, 4), 16) % 360}" aria-hidden="true">${initial}</span>`;
};

const drawing = (path: string): Html =>
  html`<svg class="action-icon" viewBox="0 0 24 24" aria-hidden="true"><path d="${path}"/></svg>`;
/**
 * Evaluated on loading, so these must stay below drawing.
 */
const arrow = drawing("M4 12h16M14 6l6 6-6 6");
const plus = drawing("M12 4.6v14.8M4.6 12h14.8");
