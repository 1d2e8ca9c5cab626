import { builtInProviderOrder, type NamedProvider } from "#engine/models/providers/managed-providers.ts";

/** As every list shows them: the built-in ones by their rank, then the user's own. */
export const orderProviders = <Provider extends NamedProvider>(providers: readonly Provider[]): readonly Provider[] => [
  ...providers
    .filter(({ managed }) => managed)
    .sort((first, second) => builtInProviderOrder(first) - builtInProviderOrder(second)),
  ...providers.filter(({ managed }) => !managed),
];
