import { answerQuestion } from "../answers/answer-question.ts";
import type { Answer, Question } from "../answers/question.ts";
import { type AnswerStep, type Pace, streamAnswer, waitForWhole } from "../pace.ts";
import { type Fields, fieldsOf } from "../read-json.ts";

/** How one kind of vendor API puts questions, answers and errors. */
export interface VendorProtocol {
  /** Whether this path, below the vendor's base address, asks a model by this protocol. */
  handles(path: string): boolean;
  /** Throws a `VendorError` when this vendor would not accept the body. */
  read(path: string, body: Fields): ModelCall;
  /** The events of a streamed answer, as they stand on the wire. */
  write(call: ModelCall, answer: Answer, steps: AsyncIterable<AnswerStep>): AsyncIterable<string>;
  /** The JSON body of an answer in one piece. */
  whole(call: ModelCall, answer: Answer): unknown;
  readonly errors: VendorErrors;
}

export interface ModelCall {
  readonly question: Question;
  readonly streamed: boolean;
  /** Whether the thoughts are told in a form too that the client hands back unread. */
  readonly sealsThoughts?: boolean;
}

/** What a vendor returns when it refuses. Messages follow the vendors' own, since clients read them. */
export interface VendorErrors {
  wrongKey(): ErrorResponse;
  unknownModel(model: string): ErrorResponse;
  badRequest(message: string, field?: string): ErrorResponse;
}

export interface ErrorResponse {
  readonly status: number;
  readonly body: unknown;
}

export class VendorError extends Error {
  readonly response: ErrorResponse;
  constructor(response: ErrorResponse) {
    super(`Refused with status ${response.status}`);
    this.response = response;
  }
}

export interface Service {
  readonly pace: Pace;
  /** Which models there are. Others are refused as unknown. */
  knows(model: string): boolean;
}

/** Handles one request to a model, whole or streamed, by the vendor's protocol. */
export const handleModelCall = async (
  protocol: VendorProtocol,
  path: string,
  request: Request,
  service: Service,
): Promise<Response> => {
  try {
    const call = protocol.read(path, await readBody(protocol, request));
    const { model } = call.question;
    if (!service.knows(model)) throw new VendorError(protocol.errors.unknownModel(model));
    const answer = answerQuestion(call.question);
    if (call.streamed) {
      return eventStream(
        (signal) => protocol.write(call, answer, streamAnswer(answer, service.pace, signal)),
        request.signal,
      );
    }
    await waitForWhole(answer, service.pace, request.signal);
    return Response.json(protocol.whole(call, answer));
  } catch (error) {
    if (error instanceof VendorError) return Response.json(error.response.body, { status: error.response.status });
    throw error;
  }
};

const readBody = async (protocol: VendorProtocol, request: Request): Promise<Fields> => {
  try {
    return fieldsOf(await request.json());
  } catch {
    throw new VendorError(protocol.errors.badRequest("We could not parse the JSON body of your request."));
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
