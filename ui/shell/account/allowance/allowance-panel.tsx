/*
 * Shows what an account has used of its allowance and keeps it current through a subscription that
 * lives as long as the panel. The subscription reports straight into the state setters, and
 * Figures turns the result into a status line or one of two views of a budget. Pressing refresh
 * goes back to "unread" and raises a counter, which makes the effect end the old subscription and
 * begin another that reads at once unless the app is hidden.
 */
import { memo, useEffect, useState } from "react";
import type { UsageBudget } from "#engine/backend/access/usage-budget.ts";
import { useLanguage } from "#engine/language/use-language.ts";
import { useKeptDisabled } from "#ui/shared/controls/use-kept-disabled.ts";
import { ActionIcon } from "#ui/shared/icons/action-icon.tsx";
import { useDelayedFlag } from "#ui/shared/use-delayed-flag.ts";
import { formatDollars, formatPercent, usagePercentages, usageTone } from "./allowance-figures.ts";
import { type Allowance, subscribeToAllowance } from "./subscribe-to-allowance.ts";
import "./allowance-panel.css";

/** What the account has spent on the built-in models, and what it has left. */
export const AllowancePanel = memo(({ userId }: { readonly userId: string }) => {
  const { t } = useLanguage();
  // A new userId subscribes anew but does not reset this. AccountMenu passes the userId as key
  // too, so another account gets a fresh panel and never shows the figures of the one before.
  const [allowance, onAllowance] = useState<Allowance>("unread");
  // True from the start, since the first read begins on mount. In a hidden app that read is
  // skipped, and this stays true until a later one ends.
  const [loading, onLoading] = useState(true);
  const showsLoading = useDelayedFlag(loading);
  // Reads also happen in the background, every 30 seconds among other times. Once there is a
  // result, the button is disabled only if loading lasts long enough for the delayed flag, so that
  // it does not flicker with each short read.
  const refreshDisabled = useKeptDisabled(loading && (allowance === "unread" || showsLoading));
  // Only the change of this number counts, as it makes the effect run again.
  const [refreshes, setRefreshes] = useState(0);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each refresh subscribes anew
  useEffect(() => subscribeToAllowance(userId, { onAllowance, onLoading }), [userId, refreshes]);

  const title = t("内置模型额度", "Built-in model allowance");
  const refreshLabel = t("刷新额度", "Refresh allowance");
  return (
    <section className="allowance" aria-label={title}>
      <div className="allowance-head">
        <span className="one-line">{title}</span>
        <button
          type="button"
          className="icon-button"
          aria-label={refreshLabel}
          title={refreshLabel}
          {...refreshDisabled}
          onClick={() => {
            onAllowance("unread");
            setRefreshes(refreshes + 1);
          }}
        >
          <ActionIcon kind="refresh" />
        </button>
      </div>
      <div className="allowance-figures">
        <Figures allowance={allowance} />
      </div>
    </section>
  );
});

const Figures = ({ allowance }: { readonly allowance: Allowance }) => {
  const { t } = useLanguage();
  // The strings are the states without a budget, so the default case holds a UsageBudget. Another
  // string added to Allowance without a case here would fail to compile at unlimited.
  switch (allowance) {
    case "unread":
      return <p role="status">{t("正在读取额度…", "Loading allowance…")}</p>;
    case "failed":
      return <p role="status">{t("额度暂不可用，点击刷新重试", "Usage unavailable. Refresh to retry.")}</p>;
    case "not-deployed":
      return <p role="status">{t("额度服务尚未上线，暂时无法显示用量。", "Usage service is not available yet.")}</p>;
    default:
      return allowance.unlimited ? <UnlimitedUse budget={allowance} /> : <LimitedUse budget={allowance} />;
  }
};

const UnlimitedUse = ({ budget }: { readonly budget: UsageBudget }) => {
  const { t, language } = useLanguage();
  // The limit is not read here, so no share is worked out and no bar is drawn.
  const used = formatDollars(budget.usedMicro, language);
  return (
    <>
      <p>
        <span>{t(`已用 ${used}`, `Used ${used}`)}</span>
        <span>{t("不限额", "Unlimited")}</span>
      </p>
      <p>{t("用量仍会记录，不受累计额度限制。", "Usage is recorded without a cumulative allowance limit.")}</p>
    </>
  );
};

const LimitedUse = ({ budget }: { readonly budget: UsageBudget }) => {
  const { t, language } = useLanguage();
  const { limitMicro, usedMicro, reservedMicro } = budget;
  // The shares are capped but the dollars are not: 2,500,000 used of 1,000,000 gives 100.0% beside
  // "$2.50 / $1.00".
  const { usedPercent, reservedPercent, remainingMicro } = usagePercentages(budget);
  const dollars = (micro: number): string => formatDollars(micro, language);
  // Reserved amounts do not count. With 800,000 used and 300,000 reserved of 1,000,000 nothing
  // remains, yet the text is "$0.00 available" and not that the allowance is exhausted.
  const exhausted = usedMicro >= limitMicro;
  const used = `${t("已用", "Used")} ${dollars(usedMicro)} / ${dollars(limitMicro)}`;
  const remaining = t(`剩余 ${dollars(remainingMicro)}`, `${dollars(remainingMicro)} available`);
  // False when nothing is reserved; React then renders nothing, and the spoken text of the bar
  // leaves it out.
  const reserved = reservedMicro > 0 && t(`暂占 ${dollars(reservedMicro)}`, `${dollars(reservedMicro)} reserved`);
  return (
    <>
      <p>
        <span data-tone={exhausted ? "red" : undefined}>{used}</span>
        <span>{formatPercent(usedPercent)}</span>
      </p>
      <div
        className="allowance-bar"
        role="progressbar"
        aria-label={t("已用额度", "Used allowance")}
        aria-valuemin={0}
        aria-valuemax={100}
        aria-valuenow={usedPercent}
        aria-valuetext={reserved ? `${used}${t("，", ", ")}${reserved}` : used}
      >
        <i data-tone={usageTone(usedPercent)} style={{ width: `${usedPercent}%` }} />
        <i style={{ width: `${reservedPercent}%` }} />
      </div>
      <p>
        <span>{exhausted ? t("额度已用完", "Allowance exhausted") : remaining}</span>
        {reserved && <span data-tone="amber">{reserved}</span>}
      </p>
    </>
  );
};
