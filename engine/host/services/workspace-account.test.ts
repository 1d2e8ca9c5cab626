/*
 * Checks whose token a workspace gets, with a table of who owns its records, who is active and who
 * else is signed in. The owner wins while signed in; records without an owner follow the active
 * account, and a null token in the table stands for the sign-in message.
 */
import { expect, test } from "vitest";
import { createWorkspaceAccount } from "./workspace-account.ts";

test.each([
  { owner: "ben", active: "ben", others: [], token: "token of ben" },
  { owner: "ben", active: "anna", others: ["ben"], token: "token of ben" },
  { owner: "ben", active: "anna", others: [], token: null },
  { owner: "ben", active: null, others: [], token: null },
  { owner: null, active: "anna", others: ["ben"], token: "token of anna" },
  { owner: null, active: null, others: ["ben"], token: null },
])(
  "records of $owner, while $active is active beside $others, act with $token",
  async ({ owner, active, others, token }) => {
    const account = createWorkspaceAccount(
      {
        userId: async () => active,
        accounts: async () =>
          [...(active ? [active] : []), ...others].map((userId) => ({
            userId,
            email: null,
            active: userId === active,
          })),
        // The token names the account it was asked for, so the result shows who was chosen.
        accountAccessToken: async (userId) => `token of ${userId}`,
        createSyncClient: () => {
          throw new Error("Not needed here");
        },
      },
      async () => owner,
    );
    // A rejection becomes its message, so one comparison serves both kinds of row.
    const outcome = account.accessToken().catch((error: Error) => error.message);
    expect(await outcome).toBe(token ?? "使用内置模型前请先登录 Mossferry 账号");
  },
);
