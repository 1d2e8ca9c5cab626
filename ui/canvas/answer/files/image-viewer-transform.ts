export interface Point {
  readonly x: number;
  readonly y: number;
}

export interface Size {
  readonly width: number;
  readonly height: number;
}

/** How the fitted picture is enlarged and moved. All points are measured from the middle of the stage. */
export interface ImageTransform extends Point {
  readonly scale: number;
}

export interface FittedImage {
  readonly stage: Size;
  readonly size: Size;
  /** At least as far as the picture's own pixels. */
  readonly maxScale: number;
}

export const restingTransform: ImageTransform = { scale: 1, x: 0, y: 0 };

/** As large as the stage allows, also when the picture is smaller. */
export const fitImage = (natural: Size, stage: Size): FittedImage => {
  const fit = Math.min(stage.width / natural.width, stage.height / natural.height);
  return { stage, size: { width: natural.width * fit, height: natural.height * fit }, maxScale: Math.max(8, 1 / fit) };
};

/** Zooms so that what lay under `from` comes to lie under `to`, as far as the picture's edges allow. */
export const zoomAround = (
  { stage, size, maxScale }: FittedImage,
  before: ImageTransform,
  factor: number,
  from: Point,
  to = from,
): ImageTransform => {
  const scale = Math.min(maxScale, Math.max(1, before.scale * factor));
  const ratio = scale / before.scale;
  return {
    scale,
    x: within(to.x - (from.x - before.x) * ratio, (size.width * scale - stage.width) / 2),
    y: within(to.y - (from.y - before.y) * ratio, (size.height * scale - stage.height) / 2),
  };
};

/** One finger pans; two zoom by their distance and pan by their middle. Both lists name the same fingers in one order. */
export const gestureStep = (
  image: FittedImage,
  transform: ImageTransform,
  [first, second]: readonly Point[],
  [firstNow, secondNow]: readonly Point[],
): ImageTransform => {
  if (!first || !firstNow) return transform;
  if (!second || !secondNow) return zoomAround(image, transform, 1, first, firstNow);
  const spread = distance(first, second);
  const factor = spread > 0 ? distance(firstNow, secondNow) / spread : 1;
  return zoomAround(image, transform, factor, middle(first, second), middle(firstNow, secondNow));
};

export const distance = (one: Point, other: Point): number => Math.hypot(one.x - other.x, one.y - other.y);

const middle = (one: Point, other: Point): Point => ({ x: (one.x + other.x) / 2, y: (one.y + other.y) / 2 });

const within = (offset: number, reach: number): number => (reach > 0 ? Math.min(reach, Math.max(-reach, offset)) : 0);
