/** What an account may spend on hosted models, in millionths of a dollar. */
export interface Budget {
  readonly limitMicro: number;
  readonly usedMicro: number;
  /** Held back for calls that still run. */
  readonly reservedMicro: number;
  readonly adjustmentMicro: number;
  readonly unlimited?: boolean;
}

export interface Budgets {
  of(userId: string): Budget;
  set(userId: string, change: Partial<Budget>): void;
  /** Holds an amount back, or tells why it cannot. */
  reserve(userId: string, micro: number): Reservation | BudgetRefusal;
}

export interface Reservation {
  /** Ends the reservation and charges what the call has really cost. Only the first call counts. */
  settle(micro: number): void;
}

export type BudgetRefusal = "ACCOUNT_BUDGET_EXCEEDED" | "ACCOUNT_RESERVATION_EXCEEDED";

const freshBudget: Budget = { limitMicro: 10_000_000, usedMicro: 0, reservedMicro: 0, adjustmentMicro: 0 };

export const createBudgets = (): Budgets => {
  const budgets = new Map<string, Budget>();
  const of = (userId: string): Budget => budgets.get(userId) ?? freshBudget;
  const set = (userId: string, change: Partial<Budget>): void => void budgets.set(userId, { ...of(userId), ...change });
  return {
    of,
    set,
    reserve: (userId, micro) => {
      const refusal = refusalFor(of(userId), micro);
      if (refusal) return refusal;
      set(userId, { reservedMicro: of(userId).reservedMicro + micro });
      let isOpen = true;
      return {
        settle: (cost) => {
          if (!isOpen) return;
          isOpen = false;
          const { usedMicro, reservedMicro } = of(userId);
          set(userId, { usedMicro: usedMicro + cost, reservedMicro: Math.max(0, reservedMicro - micro) });
        },
      };
    },
  };
};

const refusalFor = (budget: Budget, micro: number): BudgetRefusal | null => {
  if (budget.unlimited) return null;
  const left = budget.limitMicro - budget.usedMicro - budget.reservedMicro;
  return left <= 0 ? "ACCOUNT_BUDGET_EXCEEDED" : left < micro ? "ACCOUNT_RESERVATION_EXCEEDED" : null;
};
