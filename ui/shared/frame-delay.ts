export interface FrameSource {
  readonly requestFrame: (callback: () => void) => number;
  readonly cancelFrame: (request: number) => void;
}

const pageFrames: FrameSource = {
  requestFrame: (callback) => requestAnimationFrame(callback),
  cancelFrame: (request) => cancelAnimationFrame(request),
};

/** Calls back when what is in the page now has been painted. Returns the function that calls it off. */
export const afterTwoFrames = (callback: () => void, frames = pageFrames): (() => void) =>
  afterFrames(2, callback, frames);

/** Leaves time for a view that itself waits two frames before it shows its final state. */
export const afterFourFrames = (callback: () => void, frames = pageFrames): (() => void) =>
  afterFrames(4, callback, frames);

const afterFrames = (count: number, callback: () => void, frames: FrameSource): (() => void) => {
  let request: number | null = null;
  const wait = (left: number): void => {
    request = frames.requestFrame(() => {
      request = null;
      if (left > 1) wait(left - 1);
      else callback();
    });
  };
  wait(count);
  return () => {
    if (request !== null) frames.cancelFrame(request);
    request = null;
  };
};

/** Long enough for what is on screen to be drawn first, also where nothing is drawn because the app is out of sight. */
const firstViewMs = 300;

/** For what the first look at a view can do without. Returns the function that calls it off. */
export const afterFirstView = (callback: () => void): (() => void) => {
  const timer = setTimeout(callback, firstViewMs);
  return () => clearTimeout(timer);
};
