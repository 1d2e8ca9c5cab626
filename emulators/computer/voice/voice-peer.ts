import { requireValue, wait } from "#engine/shared/async.ts";
import { encodeSound, frameLength, frameMs, loudnessOf, sampleRate } from "./telephone-sound.ts";

/** The computer's end of a voice connection. */
export interface VoicePeer {
  /** What the phone needs to connect to it, as SDP. */
  readonly answer: string;
  /** Aborted when the connection has ended, on whichever side. */
  readonly ended: AbortSignal;
  /** Sends an event on the phone's data channel. */
  tell(event: object): void;
  /** Resolves when the samples have been sent, or never will be. */
  play(samples: readonly number[]): Promise<void>;
  close(): void;
}

const loopback = "127.0.0.1";
const payloadType = 0;
/** Until a phone from which nothing comes is taken for gone: it may not be able to say so. */
const silenceMs = 60_000;

/** Fails for an offer without sound. Hands on the loudness of each piece of the microphone's sound, from 0 to 1. */
export const openVoicePeer = async (offer: string, onSound: (loudness: number) => void): Promise<VoicePeer> => {
  if (!/^m=audio /m.test(offer)) throw new Error("This is no offer of a voice connection");
  // At the first conversation: the library is large.
  const { MediaStreamTrack, RTCPeerConnection, RTCRtpCodecParameters, RtpHeader, RtpPacket } = await import("werift");
  const connection = new RTCPeerConnection({
    codecs: { audio: [new RTCRtpCodecParameters({ mimeType: "audio/PCMU", clockRate: sampleRate, payloadType })] },
    iceServers: [],
    // The phone comes to the peer, which then needs no address of the phone's. Browsers do not tell theirs.
    iceLite: true,
    iceUseIpv4: false,
    iceUseIpv6: false,
    iceAdditionalHostAddresses: [loopback],
    iceInterfaceAddresses: { udp4: loopback },
  });
  const ended = new AbortController();
  const voice = new MediaStreamTrack({ kind: "audio" });
  let tellPhone: (text: string) => void = () => undefined;
  let unsent: readonly number[] = [];
  let sent = Promise.withResolvers<void>();

  const close = (): void => {
    if (ended.signal.aborted) return;
    ended.abort();
    clearTimeout(silence);
    sent.resolve();
    connection.close().catch((error: unknown) => console.error("A voice connection did not close", error));
  };

  const silence = setTimeout(close, silenceMs);

  /** Without a pause, as on an open line: silence while there is nothing to say. */
  const speak = async (): Promise<void> => {
    const start = performance.now();
    for (let count = 0; !ended.signal.aborted; count += 1) {
      const samples = Array.from({ length: frameLength }, (_, index) => unsent[index] ?? 0);
      unsent = unsent.slice(frameLength);
      const header = new RtpHeader({ payloadType, sequenceNumber: count & 0xffff, timestamp: count * frameLength });
      voice.writeRtp(new RtpPacket(header, encodeSound(samples)));
      if (unsent.length === 0) sent.resolve();
      await wait(Math.max(0, start + (count + 1) * frameMs - performance.now()));
    }
  };

  connection.onDataChannel.subscribe((channel) => {
    tellPhone = (text) => channel.send(text);
  });
  connection.onTrack.subscribe((microphone) => {
    microphone.onReceiveRtp.subscribe(({ payload }) => {
      silence.refresh();
      onSound(loudnessOf(payload));
    });
  });
  connection.connectionStateChange.subscribe((state) => {
    if (state === "connected") {
      speak().catch((error: unknown) => {
        console.error("A voice connection broke", error);
        close();
      });
    }
    if (state === "failed" || state === "disconnected" || state === "closed") close();
  });

  try {
    connection.addTransceiver(voice, { direction: "sendrecv" });
    await connection.setRemoteDescription({ type: "offer", sdp: withoutCandidates(offer) });
    await connection.setLocalDescription(await connection.createAnswer());
    return {
      answer: requireValue(connection.localDescription, "The offer could not be answered").sdp,
      ended: ended.signal,
      tell: (event) => {
        if (!ended.signal.aborted) tellPhone(JSON.stringify(event));
      },
      play: async (samples) => {
        if (ended.signal.aborted) return;
        unsent = samples;
        sent = Promise.withResolvers();
        await sent.promise;
      },
      close,
    };
  } catch (error) {
    close();
    throw error;
  }
};

/** Looking up the names in them would ask the network. */
const withoutCandidates = (offer: string): string => offer.replace(/^a=candidate:.*\r?\n/gm, "");
