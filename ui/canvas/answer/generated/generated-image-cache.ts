import { mebibyte } from "#engine/shared/bytes.ts";

/** An address that holds the image; null where there is none. */
type ImageData = string | null;

const mostImages = 16;
/** A character takes two bytes. */
const mostCharacters = (64 * mebibyte) / 2;

const emptyCache = () => ({
  /** The one used last comes last. */
  images: new Map<string, string>(),
  loads: new Map<string, Promise<ImageData>>(),
});

let cache = emptyCache();

/**
 * An image of one of the user's computers. Each had to be handed over by its computer, so the last ones are kept. Whoever
 * asks for one that is on its way waits for the same load. After an account switch there is none.
 */
export const loadCachedImage = (key: string, load: () => Promise<ImageData>): Promise<ImageData> => {
  const known = getCachedImage(key);
  if (known !== undefined) return Promise.resolve(known);
  const own = cache;
  const loading =
    own.loads.get(key) ??
    Promise.resolve()
      .then(load)
      .then((image) => {
        if (own !== cache) return null;
        if (image) keep(key, image);
        return image;
      })
      .finally(() => own.loads.delete(key));
  own.loads.set(key, loading);
  return loading;
};

export const getCachedImage = (key: string): string | undefined => {
  const { images } = cache;
  const image = images.get(key);
  if (image === undefined) return undefined;
  images.delete(key);
  images.set(key, image);
  return image;
};

/** For an image that the page cannot show. */
export const evictCachedImage = (key: string): void => void cache.images.delete(key);

export const resetImageCache = (): void => {
  cache = emptyCache();
};

const keep = (key: string, image: string): void => {
  const { images } = cache;
  if (image.length > mostCharacters) return;
  images.set(key, image);
  for (const oldest of images.keys()) {
    if (images.size <= mostImages && charactersIn(images) <= mostCharacters) return;
    images.delete(oldest);
  }
};

const charactersIn = (images: ReadonlyMap<string, string>): number =>
  [...images.values()].reduce((sum, { length }) => sum + length, 0);
