/** What the browser measures of the agent's voice as it comes in. */
export type PlayoutStats = Pick<
  RTCInboundRtpStreamStats,
  "audioLevel" | "totalAudioEnergy" | "jitterBufferDelay" | "jitterBufferEmittedCount"
>;

const quietMs = 1_000;
const leastLevel = 0.002;
const leastEnergy = 0.000_001;

/** Tells when the agent's voice has been quiet for long enough to have come to its end. */
export class PlayoutIdleDetector {
  #energy: number | undefined;
  #quietSince: number | undefined;
  /** What has come in is heard so much later. */
  #delayMs = 0;

  /** Sound is expected: the quiet so far does not count. */
  reset(): void {
    this.#quietSince = undefined;
  }

  sample({ audioLevel, totalAudioEnergy, ...buffer }: PlayoutStats, now: number): boolean {
    if (audioLevel === undefined && totalAudioEnergy === undefined) return false;
    const gained = (totalAudioEnergy ?? 0) - (this.#energy ?? Number.POSITIVE_INFINITY);
    const isHeard = (audioLevel ?? 0) > leastLevel || gained > leastEnergy;
    this.#energy = totalAudioEnergy;
    const { jitterBufferDelay, jitterBufferEmittedCount } = buffer;
    if (jitterBufferDelay !== undefined && jitterBufferEmittedCount) {
      this.#delayMs = (jitterBufferDelay / jitterBufferEmittedCount) * 1_000;
    }
    if (isHeard || this.#quietSince === undefined) this.#quietSince = now;
    return !isHeard && now - this.#quietSince >= quietMs + this.#delayMs;
  }
}
