import type { CDPSession, Page } from "playwright-core";

export interface Point {
  readonly x: number;
  readonly y: number;
}

/**
 * Real touches on a page. They carry times of their own, so that how fast a finger moved does not depend on how busy
 * the machine is.
 */
export class Fingers {
  readonly #screen: CDPSession;
  #points: readonly Point[] = [];
  #time = 0;

  private constructor(screen: CDPSession) {
    this.#screen = screen;
  }

  static async on(page: Page): Promise<Fingers> {
    return new Fingers(await page.context().newCDPSession(page));
  }

  /** Puts down more fingers, beside those that are down. */
  async down(...points: readonly Point[]): Promise<void> {
    if (this.#points.length === 0) this.#time = Date.now();
    await this.#send("touchStart", [...this.#points, ...points], 0);
  }

  /** One step of all fingers. */
  async moveTo(...points: readonly Point[]): Promise<void> {
    await this.#send("touchMove", points, 8);
  }

  /** Moves each finger by its own way, in a few steps. */
  async moveBy(...ways: readonly Point[]): Promise<void> {
    const starts = this.#points;
    for (const share of [0.25, 0.5, 0.75, 1]) {
      const along = (axis: "x" | "y", index: number): number => (ways[index]?.[axis] ?? 0) * share;
      await this.moveTo(...starts.map(({ x, y }, index) => ({ x: x + along("x", index), y: y + along("y", index) })));
    }
  }

  /** Lifts all fingers. */
  async up(): Promise<void> {
    await this.#send("touchEnd", [], 100);
  }

  /** As when the system takes the touch away. */
  async cancel(): Promise<void> {
    await this.#send("touchCancel", [], 8);
  }

  /** Down and up without waiting between, which on a busy machine would make it a long press. */
  async tap(point: Point): Promise<void> {
    await Promise.all([this.down(point), this.up()]);
  }

  /** Down and away without waiting between, for the same reason. The finger stays down. */
  async slide(from: Point, way: Point): Promise<void> {
    const halfway = { x: from.x + way.x / 2, y: from.y + way.y / 2 };
    await Promise.all([this.down(from), this.moveTo(halfway)]);
    await this.moveBy({ x: way.x / 2, y: way.y / 2 });
  }

  #send(type: "touchStart" | "touchMove" | "touchEnd" | "touchCancel", points: readonly Point[], afterMs: number) {
    this.#points = points;
    this.#time += afterMs;
    const touchPoints = points.map(({ x, y }, id) => ({ x, y, id }));
    return this.#screen.send("Input.dispatchTouchEvent", { type, touchPoints, timestamp: this.#time / 1_000 });
  }
}
