/**
 * Why something failed: first as it is thrown, stored and sent, in one fixed language, then the same in the other one.
 * Values stand in braces.
 */
export type Failure = readonly [text: string, translation: string];

export type FailureTable = Readonly<Record<string, Failure>>;

type ValueNames<Text extends string> = Text extends `${string}{${infer Name}}${infer Rest}`
  ? Name | ValueNames<Rest>
  : never;

export type FailureValues<Text extends string> = [ValueNames<Text>] extends [never]
  ? readonly []
  : readonly [values: Readonly<Record<ValueNames<Text>, string | number>>];

/** The text as it is thrown and stored. */
export const failureText = <const Text extends string>(
  [text]: readonly [text: Text, translation: string],
  ...[values]: FailureValues<Text>
): string => {
  const known: Readonly<Record<string, string | number>> = values ?? {};
  return text.replace(/\{(\w+)\}/g, (_, name: string) => String(known[name]));
};

export const createError = <const Text extends string>(
  failure: readonly [text: Text, translation: string],
  ...values: FailureValues<Text>
): Error => new Error(failureText(failure, ...values));
