import { type ReactNode, useEffect, useEffectEvent, useState } from "react";
import { createSerialQueue, memoizeSuccess, nextTask } from "#engine/shared/async.ts";
import { afterFirstView } from "#ui/shared/frame-delay.ts";
import { setBanner } from "./app-store.ts";
import { cleanErrorMessage } from "./error-text.ts";

/** A part of the app's code that comes with its first use. */
export interface LateCode<Module> {
  /** Once it is there. */
  readonly loaded: () => Module | undefined;
  readonly load: () => Promise<Module>;
}

export const lateCode = <Module,>(fetchModule: () => Promise<Module>): LateCode<Module> => {
  let module: Module | undefined;
  const load = memoizeSuccess(async () => {
    module = await fetchModule();
    return module;
  });
  return { loaded: () => module, load };
};

interface OnDemandProps<Module> {
  readonly code: LateCode<Module>;
  /** A dialog must not count as open while there is none. */
  readonly onFailure?: () => void;
  readonly children: (module: Module) => ReactNode;
}

/** One part after the other, so that a slow phone has time for taps between them. */
const fetchingAhead = createSerialQueue();

/** Loads code that is likely to be needed soon. If it does not come, its first use asks for it again. */
export const useFetchAhead = ({ load }: Pick<LateCode<unknown>, "load">): void => {
  useEffect(() => afterFirstView(() => void fetchingAhead(() => load().then(nextTask, () => undefined))), [load]);
};

/** Shows nothing until the code is there. If it does not come, the banner says why. */
export const OnDemand = <Module,>({ code, onFailure, children }: OnDemandProps<Module>) => {
  const [module, setModule] = useState(code.loaded);
  const fail = useEffectEvent((error: unknown) => {
    setBanner(cleanErrorMessage(error));
    onFailure?.();
  });
  useEffect(() => {
    let isShown = true;
    code.load().then(
      (loaded) => isShown && setModule(() => loaded),
      (error) => isShown && fail(error),
    );
    return () => {
      isShown = false;
    };
  }, [code]);
  return module && children(module);
};
