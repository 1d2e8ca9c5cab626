import type { Size, Spot } from "../geometry/areas.ts";
import "./coach-mover.css";

/** Moves the coach's element, and writes to the page only what has changed. */
export class CoachMover {
  readonly element: HTMLElement;
  readonly #written = new Map<string, string>();
  #spot: Spot | null = null;

  constructor(element: HTMLElement) {
    this.element = element;
  }

  /** Where the coach stands, or is on its way to; null before its first place. */
  get spot(): Spot | null {
    return this.#spot;
  }

  get size(): Size {
    return { width: this.element.offsetWidth, height: this.element.offsetHeight };
  }

  /** Returns the size that its text then has. */
  resize(width: number, maxHeight: number): Size {
    this.#write("width", `${width}px`);
    this.#write("max-height", `${maxHeight}px`);
    this.#write("visibility", maxHeight > 0 ? "visible" : "hidden");
    return this.size;
  }

  /** Glides there, except to its first place. */
  glideTo(spot: Spot): void {
    if (!this.#spot) {
      this.#moveTo(spot);
      // The styles must know this place before they may let the coach glide on from it.
      this.element.getBoundingClientRect();
    }
    this.element.toggleAttribute("data-guide-placed", true);
    this.#moveTo(spot);
  }

  /** Moves by one step of a way that has many. */
  stepTo(spot: Spot): void {
    this.element.toggleAttribute("data-guide-placed", false);
    this.#moveTo(spot);
  }

  /** Where the coach is drawn now, which on a glide is not yet its spot. */
  drawnSpot(): Spot {
    const { left, top } = this.element.getBoundingClientRect();
    return { left, top };
  }

  async hasArrived(): Promise<void> {
    await Promise.allSettled(this.element.getAnimations().map(({ finished }) => finished));
  }

  #moveTo(spot: Spot): void {
    this.#spot = spot;
    this.#write("transform", `translate(${onPixel(spot.left)}px, ${onPixel(spot.top)}px)`);
  }

  #write(property: string, value: string): void {
    if (this.#written.get(property) === value) return;
    this.#written.set(property, value);
    this.element.style.setProperty(property, value);
  }
}

/** Between two pixels of the screen text would blur. */
const onPixel = (position: number): number => Math.round(position * devicePixelRatio) / devicePixelRatio;
