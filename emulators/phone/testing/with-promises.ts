import type { PluginMethods } from "../bridge/plugin-calls.ts";

/** A plugin as the public packages see it: the bridge returns a promise for every call. */
export const withPromises = <Plugin>(methods: PluginMethods): Plugin =>
  Object.fromEntries(
    Object.entries(methods).map(([name, method]) => [name, async (options = {}) => await method(options)]),
  ) as Plugin;
