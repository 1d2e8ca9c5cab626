import type { IncomingHttpHeaders } from "node:http";

/**
 * The emulators serve whoever sits at this machine, without a password. So pages from elsewhere are kept out. Browsers
 * name their origin, or at least tell of a frame or a script that another site asks for it. And a page that has pointed
 * its own host name at this machine still sends that name.
 */
export const isForeignCaller = ({ host = "", origin, "sec-fetch-site": site }: IncomingHttpHeaders): boolean =>
  !localHost.test(host) || (origin === undefined ? site === "cross-site" : !localOrigin.test(origin));

const localHost = /^(?:(?:[a-z0-9-]+\.)*localhost|127\.0\.0\.1|\[::1\])(?::\d+)?$/;
const localOrigin = /^(?:https?|capacitor):\/\/(?:localhost|127\.0\.0\.1|\[::1\])(?::\d+)?$/;
