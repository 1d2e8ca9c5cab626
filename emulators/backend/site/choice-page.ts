import type { Account } from "../auth/accounts.ts";
import type { SignInView } from "../auth/sign-in.ts";
import { type Html, html } from "./html.ts";
import { pageResponse } from "./page.ts";

/**
 * One press on an account, or on a new one, leads back to the app. The form names no address: it goes where the page
 * came from, also when that lies below a path of somebody else's.
 */
export const choicePage = (accounts: readonly Account[], { language, mode }: SignInView): Response => {
  const say = (chinese: string, english: string): string => (language === "en" ? english : chinese);
  const likely = mode === "add-account" ? undefined : accounts[0];
  const title = likely ? say("选择一个账号", "Choose an account") : say("添加一个账号", "Add an account");
  const fork = html`
<h1>${title}</h1>
<p class="site-text">${say("账号只在这台电脑上，无需密码。", "Accounts live on this computer. No password needed.")}</p>
<form method="post">
<ul class="fork">
${accounts.map((account) => end(account.id, face(account), account.name, account.email, account === likely))}
${end(
  "new",
  html`<span class="face">${plus}</span>`,
  say("新账号", "New account"),
  say("名字由我们来起", "We make up the name"),
  !likely,
)}
</ul>
<button class="later" name="account" value="none">${say("暂不登录", "Not now")}</button>
</form>`;
  return pageResponse(language, title, fork);
};

const end = (value: string, picture: Html, name: string, detail: string, isLikely: boolean): Html => html`
<li class="${isLikely ? "lit" : ""}"><button name="account" value="${value}">${picture}<span class="who"><b>${name}</b><small>${detail}</small></span>${arrow}</button></li>`;

const face = ({ id, name }: Account): Html =>
  html`<span class="face" style="--hue: ${Number.parseInt(id.slice(0, 4), 16) % 360}">${name.slice(0, 1)}</span>`;

const drawing = (path: string): Html =>
  html`<svg class="action-icon" viewBox="0 0 24 24" aria-hidden="true"><path d="${path}"/></svg>`;
const arrow = drawing("M4 12h16M14 6l6 6-6 6");
const plus = drawing("M12 4.6v14.8M4.6 12h14.8");
