import { workspaceFailures } from "#engine/language/failures/workspace-failures.ts";
import { createError, failureText } from "#engine/shared/failures.ts";
export const requestDiscarded = failureText(workspaceFailures.requestDiscarded);

/** Calls that change accounts themselves. Their results are for whoever is on screen afterwards. */
const accountChanges: ReadonlySet<string> = new Set([
  "auth.switchAccount",
  "auth.startBrowserLogin",
  "notifications.actOnAccount",
]);

type Method = (...values: readonly unknown[]) => unknown;

/**
 * The API of whichever account is on screen. Work begun for one account never ends up in another one's interface: a method
 * that was taken before a switch fails when it is called after it, and a result that comes after a switch is dropped.
 */
export const createAccountGuardedApi = <Api extends object>(currentApi: () => Api, revision: () => number): Api => {
  let guarded = guardApi(currentApi, revision);
  const current = (): Api => {
    if (!guarded.isCurrent()) guarded = guardApi(currentApi, revision);
    return guarded.api;
  };
  // All accounts have the same namespaces.
  const properties = Object.keys(guarded.api).map((name) => [
    name,
    { enumerable: true, get: () => Reflect.get(current(), name) },
  ]);
  return Object.defineProperties({}, Object.fromEntries(properties)) as Api;
};

interface GuardedApi<Api> {
  readonly api: Api;
  isCurrent(): boolean;
}

const guardApi = <Api extends object>(currentApi: () => Api, revision: () => number): GuardedApi<Api> => {
  const api = currentApi();
  const madeAt = revision();
  const isCurrent = (): boolean => currentApi() === api && revision() === madeAt;
  const namespaces = Object.entries(api).map(([name, namespace]) => [name, guardNamespace(name, namespace, isCurrent)]);
  return { api: Object.fromEntries(namespaces), isCurrent };
};

const guardNamespace = (name: string, namespace: object, isCurrent: () => boolean): object =>
  Object.fromEntries(
    Object.entries(namespace).map(([member, value]) => [
      member,
      typeof value === "function"
        ? guardMethod(value.bind(namespace), isCurrent, accountChanges.has(`${name}.${member}`))
        : value,
    ]),
  );

const guardMethod =
  (method: Method, isCurrent: () => boolean, changesAccount: boolean): Method =>
  (...values) => {
    if (!isCurrent()) throw new Error(requestDiscarded);
    const result = method(...values);
    if (!(result instanceof Promise) || changesAccount) return result;
    return result.then((value) => {
      if (!isCurrent()) throw createError(workspaceFailures.resultDiscarded);
      return value;
    });
  };
