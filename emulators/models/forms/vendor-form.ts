import { answer } from "../mind/answer.ts";
import type { Answer, Question } from "../mind/question.ts";
import { type Moment, type Pace, unfold, waitForWhole } from "../pace.ts";
import { type Fields, fieldsOf } from "../read-json.ts";

/** How one kind of vendor API puts questions, answers and refusals. */
export interface VendorForm {
  /** Whether this path, below the vendor's base address, asks a model in this form. */
  asks(path: string): boolean;
  /** Throws a `Refused` when this vendor would not accept the body. */
  read(path: string, body: Fields): ModelCall;
  /** The events of a streamed answer, as they stand on the wire. */
  write(call: ModelCall, answer: Answer, moments: AsyncIterable<Moment>): AsyncIterable<string>;
  /** The JSON body of an answer in one piece. */
  whole(call: ModelCall, answer: Answer): unknown;
  readonly refusals: Refusals;
}

export interface ModelCall {
  readonly question: Question;
  readonly streamed: boolean;
}

/** What a vendor answers when it refuses. Messages follow the vendors' own, since clients read them. */
export interface Refusals {
  wrongKey(): Refusal;
  unknownModel(model: string): Refusal;
  badRequest(message: string, field?: string): Refusal;
}

export interface Refusal {
  readonly status: number;
  readonly body: unknown;
}

export class Refused extends Error {
  readonly refusal: Refusal;
  constructor(refusal: Refusal) {
    super(`Refused with status ${refusal.status}`);
    this.refusal = refusal;
  }
}

export interface Service {
  readonly pace: Pace;
  readonly seed: number;
  /** Which models there are. Others are refused as unknown. */
  knows(model: string): boolean;
}

/** Answers one request to a model, whole or streamed, in the vendor's form. */
export const answerCall = async (
  form: VendorForm,
  path: string,
  request: Request,
  service: Service,
): Promise<Response> => {
  try {
    const call = form.read(path, await readBody(form, request));
    const { model } = call.question;
    if (!service.knows(model)) throw new Refused(form.refusals.unknownModel(model));
    const given = answer(call.question, service.seed);
    if (call.streamed) {
      return eventStream((signal) => form.write(call, given, unfold(given, service.pace, signal)), request.signal);
    }
    await waitForWhole(given, service.pace, request.signal);
    return Response.json(form.whole(call, given));
  } catch (error) {
    if (error instanceof Refused) return Response.json(error.refusal.body, { status: error.refusal.status });
    throw error;
  }
};

const readBody = async (form: VendorForm, request: Request): Promise<Fields> => {
  try {
    return fieldsOf(await request.json());
  } catch {
    throw new Refused(form.refusals.badRequest("We could not parse the JSON body of your request."));
  }
};

/** Writes events as the client reads them, and stops the work when it goes away. */
const eventStream = (write: (signal: AbortSignal) => AsyncIterable<string>, signal: AbortSignal): Response => {
  const gone = new AbortController();
  const events = write(AbortSignal.any([signal, gone.signal]))[Symbol.asyncIterator]();
  const encoder = new TextEncoder();
  const body = new ReadableStream<Uint8Array>(
    {
      pull: async (controller) => {
        const { done, value } = await events.next();
        if (done) controller.close();
        else controller.enqueue(encoder.encode(value));
      },
      cancel: () => gone.abort(),
    },
    { highWaterMark: 0 },
  );
  return new Response(body, { headers: { "content-type": "text/event-stream", "cache-control": "no-cache" } });
};

/** One server-sent event. */
export const event = (data: unknown, name?: string): string =>
  `${name ? `event: ${name}\n` : ""}data: ${typeof data === "string" ? data : JSON.stringify(data)}\n\n`;

/** A fresh id as vendors make them, such as "msg_5f0c…". */
export const newId = (prefix: string): string => `${prefix}${crypto.randomUUID().replaceAll("-", "")}`;

export const secondsNow = (): number => Math.floor(Date.now() / 1000);
