/** Between the notices and what moves down for them. */
const gap = 8;

/** All that is fixed to the window's top and may show notices. */
const stacks = new Set<HTMLElement>();

/**
 * Lets the styles move controls out from under the notices, until the returned function is called. They learn how far the
 * notices reach below the window's top, there, over each of the panels beside the canvas and over each open dialog.
 */
export const keepControlsClear = (stack: HTMLElement): (() => void) => {
  const canvas = stack.parentElement?.querySelector(".canvas-main");
  const update = (): void => {
    const controls = canvas?.querySelector(".canvas-status-panel")?.getBoundingClientRect();
    makeRoom(canvas?.getBoundingClientRect(), controls?.right);
  };

  stacks.add(stack);
  const sizes = new ResizeObserver(update);
  sizes.observe(stack);
  if (canvas) sizes.observe(canvas);
  const dialogs = new MutationObserver(update);
  dialogs.observe(document.body, { childList: true });
  return () => {
    sizes.disconnect();
    dialogs.disconnect();
    stacks.delete(stack);
    update();
  };
};

const makeRoom = (canvas = new DOMRect(0, 0, innerWidth), controlsEnd = 0): void => {
  partStacks();
  const shown = [...stacks].map((stack) => stack.getBoundingClientRect()).filter(({ height }) => height > 0);
  // In a wide window those in the corner leave the canvas's own controls alone, which stand on the left.
  const end = Math.max(controlsEnd, canvas.left + canvas.width / 2);
  setBottom(
    "--notices-bottom",
    shown.filter(({ left }) => left <= end),
  );
  setBottom(
    "--notices-over-list",
    shown.filter(({ left }) => left < canvas.left),
  );
  setBottom(
    "--notices-over-detail",
    shown.filter(({ right }) => right > canvas.right),
  );
  for (const layer of document.querySelectorAll<HTMLElement>(".panel-layer")) {
    const { left, right } = layer.firstElementChild?.getBoundingClientRect() ?? canvas;
    const over = shown.filter((notice) => notice.left < right && notice.right > left);
    setBottom("--notices-over-dialog", over, layer);
  }
};

/** In a narrow window the corner reaches to the middle: its notices would cover a deletion that can still be undone. */
const partStacks = (): void => {
  const status = document.querySelector(".status-stack")?.getBoundingClientRect();
  const corner = document.querySelector<HTMLElement>(".notice-stack");
  if (!status || !corner) return;
  const meets = status.height > 0 && status.right > corner.getBoundingClientRect().left;
  setBottom("--status-bottom", meets ? [status] : [], corner);
};

const setBottom = (
  property: string,
  notices: readonly DOMRect[],
  { style }: HTMLElement = document.documentElement,
): void => {
  const bottom = Math.max(...notices.map((notice) => notice.bottom));
  if (notices.length > 0) style.setProperty(property, `${Math.ceil(bottom) + gap}px`);
  else style.removeProperty(property);
};
