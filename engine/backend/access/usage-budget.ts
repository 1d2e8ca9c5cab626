import { clientHeaders } from "#engine/shared/build-settings.ts";
import { AccountChangedError } from "#engine/shared/errors.ts";
import { type PlainObject, plainObjectFrom } from "#engine/shared/plain-data.ts";
import { withoutSlash } from "../http/backend-routes.ts";
import { fetchWithTimeout } from "../http/fetch-guards.ts";

/** An account's allowance for the built-in models, in micro-dollars. */
export interface UsageBudget {
  readonly userId: string;
  readonly limitMicro: number;
  readonly usedMicro: number;
  /** Held back for calls that are still running. */
  readonly reservedMicro: number;
  readonly adjustmentMicro: number;
  readonly unlimited?: boolean;
}

/** The signed-in account. It may change at any moment. */
export interface BudgetAccount {
  userId(): Promise<string | null>;
  accessToken(): Promise<string>;
}

/** The backend has no such service yet. */
export class NoUsageServiceError extends Error {
  override readonly name = "NoUsageServiceError";
}

const timeout = 10_000;

export const fetchUsageBudget = async (
  baseUrl: string,
  account: BudgetAccount,
  send: typeof fetch = fetch,
): Promise<UsageBudget> => {
  const userId = await account.userId();
  if (!userId) throw new Error("Sign in to view usage");
  const token = await account.accessToken();
  if ((await account.userId()) !== userId) throw new AccountChangedError();

  const url = `${withoutSlash(baseUrl)}/functions/v1/model-proxy/budget`;
  const headers = { ...clientHeaders, authorization: `Bearer ${token}` };
  const response = await fetchWithTimeout(send, timeout)(url, { headers, cache: "no-store" });
  if (response.status === 404) throw new NoUsageServiceError("Usage service not deployed");
  const budget = response.ok && plainObjectFrom(await response.text());
  if (!budget) throw new Error("Usage unavailable");
  if (budget.userId !== userId || (await account.userId()) !== userId) throw new AccountChangedError();
  if (!isUsageBudget(budget)) throw new Error("Invalid usage amounts");
  return budget;
};

const isUsageBudget = (value: PlainObject): value is PlainObject & UsageBudget =>
  isWhole(value.limitMicro, 1) &&
  isWhole(value.usedMicro, 0) &&
  isWhole(value.reservedMicro, 0) &&
  isWhole(value.adjustmentMicro, Number.MIN_SAFE_INTEGER) &&
  ["undefined", "boolean"].includes(typeof value.unlimited);

const isWhole = (value: unknown, least: number): boolean => Number.isSafeInteger(value) && Number(value) >= least;
