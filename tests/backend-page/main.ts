/*
 * Exercises the app's backend client from within a page and returns plain results that a test
 * outside can compare. useBackend goes through rows and files with a client that renews its own
 * token, while failUpload sends a single upload through the bare adapter to see how it fails. Both
 * are put on the global object as testPage, which is the last thing the script does, so its
 * presence means that the page is ready.
 */
import { createBackendClient } from "#engine/backend/http/backend-client.ts";
import { createBackendFetch, createTokenFailoverFetch } from "#engine/backend/http/backend-fetch.ts";
import { createNativeFetchAdapter } from "#engine/backend/http/native-fetch-adapter.ts";
import { fetchWithTokenRefresh } from "#engine/backend/http/token-refresh-fetch.ts";
import { registerUploadProgress, uploadProgressHeader } from "#engine/backend/http/upload-progress.ts";
import { currentPlatform } from "#engine/platform/current-platform.ts";
import { backendAnonKey, backendBaseUrl, oauthClientId } from "#engine/shared/build-settings.ts";

interface Session {
  readonly access_token: string;
  readonly refresh_token: string;
}

const openClient = (firstSession: Session) => {
  // Shared by the two functions below: a refresh replaces it, and accessToken reads whatever is
  // current.
  let session = firstSession;
  const send = createNativeFetchAdapter(backendBaseUrl, currentPlatform);
  const options = { baseUrl: backendBaseUrl, apiKey: backendAnonKey, send };
  const tokenFetch = createTokenFailoverFetch(options);
  const refreshAccessToken = async () => {
    const body = new URLSearchParams({
      grant_type: "refresh_token",
      client_id: oauthClientId,
      refresh_token: session.refresh_token,
    });
    // Goes through tokenFetch and not through the client's own fetch, so a refused refresh cannot
    // set off another refresh.
    const answer = await tokenFetch(`${backendBaseUrl}/auth/v1/oauth/token`, { method: "POST", body });
    // The whole session is replaced, so the next refresh sends the refresh token that came with
    // this answer.
    session = await answer.json();
    return session.access_token;
  };
  return createBackendClient({
    url: backendBaseUrl,
    apiKey: backendAnonKey,
    accessToken: async () => session.access_token,
    fetch: fetchWithTokenRefresh({ refreshAccessToken }, createBackendFetch(options)),
  });
};

/** Every kind of request that the app sends, and what came of each. */
const useBackend = async (userId: string, session: Session) => {
  const client = openClient(session);
  const canvas = { id: "c1", title: "潮汐", created_at: 1, updated_at: 1 };
  const inserted = await client.from("canvases").insert(canvas);
  const { data: rows } = await client.from("canvases").select("id,title");
  const deleted = await client.from("canvases").delete().eq("id", "c1");

  // The values repeat after 251 bytes, a prime, so they do not line up with blocks of a usual
  // size. If 65,536 bytes went missing, what follows would be off by 25 and the comparison would
  // fail.
  const bytes = Uint8Array.from({ length: 300_000 }, (_, index) => index % 251);
  const roundTrip = async (name: string, headers?: Record<string, string>) => {
    const path = `${userId}/${name}`;
    const { error } = await client.attachments.upload(path, bytes, { contentType: "image/png", headers });
    const { data } = await client.attachments.download(path);
    // A failed download becomes an empty array, which then differs in length and yields false.
    const returned = new Uint8Array((await data?.arrayBuffer()) ?? []);
    // An upload error is returned as its message in place of true or false, so it can be read in
    // the test's output.
    return error?.message ?? (returned.length === bytes.length && returned.every((byte, at) => byte === bytes[at]));
  };
  const progress: (readonly [number, number])[] = [];
  const { id, dispose } = registerUploadProgress((loaded, total) => progress.push([loaded, total]));
  const files = [await roundTrip("plain.png"), await roundTrip("watched.png", { [uploadProgressHeader]: id })];
  dispose();
  // Listed before the removal, so both names are expected.
  const listed = await client.attachments.list(userId);
  const removed = await client.attachments.remove([`${userId}/plain.png`]);
  return {
    inserted: inserted.status,
    rows,
    deleted: deleted.status,
    files,
    progress: progress.at(-1),
    listed: listed.data?.map(({ name }) => name),
    removed: removed.data?.length,
  };
};

/** Sends an upload with progress that is given up after a while, and tells how it failed. */
const failUpload = async (path: string, abortAfterMs: number): Promise<string> => {
  const send = createNativeFetchAdapter(backendBaseUrl, currentPlatform);
  const { id } = registerUploadProgress(() => undefined);
  const caller = new AbortController();
  // The reason given here is the error that the caller should get to see.
  setTimeout(() => caller.abort(new Error("given up")), abortAfterMs);
  const address = `${backendBaseUrl}/storage/v1/object/attachments/${path}`;
  const headers = { [uploadProgressHeader]: id };
  // Success and failure both end as text, because a rejection would lose its form on the way out
  // of the page.
  return await send(address, { method: "POST", headers, body: "text", signal: caller.signal }).then(
    ({ status }) => `answered ${status}`,
    (error) => `${error.name}: ${error.message}`,
  );
};

const testPage = { useBackend, failUpload };
export type BackendTestPage = typeof testPage;
Object.assign(globalThis, { testPage });
