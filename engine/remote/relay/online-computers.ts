import type { BackendClient, BackendQuery, Row } from "#engine/backend/http/backend-client.ts";
import { serverClockAheadMs } from "#engine/backend/http/server-clock.ts";
import type { RemoteDevice } from "../devices/device-records.ts";
import { parseDevice } from "../devices/parse-device.ts";

/** Whoever asks whether a computer is online has only the phone's own clock. */
const byPhoneClock = (device: RemoteDevice | undefined): RemoteDevice | undefined => {
  const seenAt = Date.parse(device?.last_seen ?? "") - serverClockAheadMs();
  return device && Number.isFinite(seenAt) ? { ...device, last_seen: new Date(seenAt).toISOString() } : device;
};

type ReadRows = (query: (client: BackendClient) => BackendQuery<readonly Row[]>) => Promise<readonly Row[]>;

interface KnownRow {
  readonly lastSeen: unknown;
  /** Undefined for a row that cannot be read. */
  readonly device: RemoteDevice | undefined;
}

const rowsPerPage = 100;
const wholeRow = "id,name,epoch,enabled,last_seen,snapshot";

/**
 * The computers that let themselves be controlled, read again and again. What one reports may be 100 kB long, so while
 * they are at rest only the times of the reports are asked for, and whole rows where there is a new one.
 */
export class OnlineComputers {
  readonly #read: ReadRows;
  #owner: string | null = null;
  #known: ReadonlyMap<unknown, KnownRow> = new Map();
  #hadNews = false;
  /** How many of the next reads ask for whole rows at once: of a computer at work, to ask twice would only take longer. */
  #wholeReads = 0;

  constructor(read: ReadRows) {
    this.#read = read;
  }

  /** A computer was given something to do. */
  expectNews(): void {
    this.#wholeReads = 10;
  }

  /** Those of the signed-in user that were seen since then. */
  async list(owner: string, since: string): Promise<readonly RemoteDevice[]> {
    const known = this.#owner === owner ? this.#known : new Map<unknown, KnownRow>();
    const isNew = ({ id, last_seen }: Row): boolean => known.get(id)?.lastSeen !== last_seen;
    const isAtRest = known.size > 0 && this.#wholeReads === 0;
    const listed = await this.#rows(since, isAtRest ? "id,last_seen" : wholeRow);
    const news = listed.filter(isNew);
    const whole = isAtRest && news.length > 0 ? await this.#rows(since, wholeRow, news) : news;
    const read = new Map(
      whole.map((row) => [row.id, { lastSeen: row.last_seen, device: byPhoneClock(parseDevice(row)) }]),
    );

    const rows = listed.flatMap(({ id }) => {
      const row = read.get(id) ?? known.get(id);
      return row ? [[id, row] as const] : [];
    });
    this.#owner = owner;
    this.#known = new Map(rows);
    const isAtWork = this.#hadNews && news.length > 0;
    this.#hadNews = news.length > 0;
    this.#wholeReads = Math.max(this.#wholeReads - 1, isAtWork ? 1 : 0);
    return rows.flatMap(([, { device }]) => device ?? []);
  }

  async #rows(since: string, columns: string, among?: readonly Row[]): Promise<readonly Row[]> {
    const ids = among?.map(({ id }) => String(id));
    const rows: Row[] = [];
    for (;;) {
      const lastId = rows.at(-1)?.id;
      const page = await this.#read((client) => {
        const online = client
          .from("remote_agent_devices")
          .select(columns)
          .eq("enabled", true)
          .gte("last_seen", since)
          .order("id")
          .limit(rowsPerPage);
        if (ids) online.in("id", ids);
        return typeof lastId === "string" ? online.gt("id", lastId) : online;
      });
      rows.push(...page);
      if (page.length < rowsPerPage) return rows;
    }
  }
}
