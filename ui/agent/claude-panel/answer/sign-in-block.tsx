/*
 * Leads through a sign-in: a link opens the authorization page, and the address on which the
 * browser ends is pasted here and sent with `login-submit`. The other two buttons ask how the
 * sign-in stands or call it off. Once an answer carries `loginDone`, only the link is left.
 */
import { type FormEvent, useState } from "react";
import { useLanguage } from "#engine/language/use-language.ts";
import { WebLink } from "../../dialogs/panel-links.tsx";
import type { ClaudePanel } from "../use-claude-panel.ts";
import { revealPart } from "./reveal-part.ts";

/** Signs in to an MCP server: in the browser, which ends on an address that the computer wants to know. */
export const SignInBlock = ({ answered, busy, request }: ClaudePanel) => {
  const { t } = useLanguage();
  // Renamed because each request sends it as its `target`: it names this one sign-in, not the
  // server.
  const { loginId: target, loginDone, url } = answered.result;
  // Kept only while the block is mounted. `AnswerParts` uses `loginId` as the key, so another
  // sign-in starts with an empty field.
  const [address, setAddress] = useState("");
  const submit = (event: FormEvent): void => {
    // Without this the browser would submit the form itself and load a page in place of the app.
    // Enter in the field comes this way too, except while the submit button is disabled, which is
    // the case for an address of nothing but spaces.
    event.preventDefault();
    request({ action: "login-submit", target, content: address });
  };
  return (
    <form ref={revealPart} className="sign-in-block" onSubmit={submit}>
      <WebLink url={url}>{t("打开授权页面", "Open authorization page")}</WebLink>
      {!loginDone && (
        <>
          <input
            className="text-field"
            aria-label={t("授权跳转地址", "Authorization redirect URL")}
            placeholder={t("授权后粘贴跳转地址", "Paste the redirect URL after authorization")}
            autoCapitalize="off"
            autoComplete="off"
            spellCheck={false}
            value={address}
            onChange={(event) => setAddress(event.target.value)}
          />
          <div className="entry-actions">
            <button type="submit" className="button button-lead" disabled={busy || !address.trim()}>
              {t("提交授权", "Submit authorization")}
            </button>
            <button
              type="button"
              className="button"
              disabled={busy}
              onClick={() => request({ action: "login-status", target })}
            >
              {t("检查登录状态", "Check sign-in")}
            </button>
            <button
              type="button"
              className="button"
              disabled={busy}
              onClick={() => request({ action: "login-cancel", target })}
            >
              {t("取消登录", "Cancel sign-in")}
            </button>
          </div>
        </>
      )}
    </form>
  );
};
