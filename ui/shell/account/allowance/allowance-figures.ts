import type { UsageBudget } from "#engine/backend/access/usage-budget.ts";
import type { Language } from "#engine/shared/language-choice.ts";

type Amounts = Pick<UsageBudget, "limitMicro" | "usedMicro" | "reservedMicro">;

export interface UsagePercentages {
  readonly usedPercent: number;
  readonly reservedPercent: number;
  readonly remainingMicro: number;
}

/** The two shares never add up to more than the whole, although the amounts may. */
export const usagePercentages = ({ limitMicro, usedMicro, reservedMicro }: Amounts): UsagePercentages => {
  const usedPercent = Math.min(100, (usedMicro / limitMicro) * 100);
  return {
    usedPercent,
    reservedPercent: Math.min(100 - usedPercent, (reservedMicro / limitMicro) * 100),
    remainingMicro: Math.max(0, limitMicro - usedMicro - reservedMicro),
  };
};

/** Whoever has used something is never told that it is nothing. */
export const formatPercent = (percent: number): string =>
  `${percent > 0 && percent < 0.1 ? "<0.1" : percent.toFixed(1)}%`;

export const usageTone = (usedPercent: number): "blue" | "amber" | "red" => {
  if (usedPercent >= 100) return "red";
  return usedPercent >= 80 ? "amber" : "blue";
};

/** A single answer often costs less than a cent, hence up to four places. */
export const formatDollars = (micro: number, language: Language): string =>
  (micro / 1_000_000).toLocaleString(language === "en" ? "en-US" : "zh-CN", {
    style: "currency",
    currency: "USD",
    minimumFractionDigits: 2,
    maximumFractionDigits: 4,
  });
