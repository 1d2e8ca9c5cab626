import type { IncomingHttpHeaders } from "node:http";

/**
 * The emulators answer whoever sits at this machine, without a password. So pages from elsewhere are kept out: they
 * name their own origin, or they have pointed their own host name at this machine and still send that name.
 */
export const isForeignCaller = ({ host = "", origin }: IncomingHttpHeaders): boolean =>
  !localHost.test(host) || (origin !== undefined && !localOrigin.test(origin));

const localHost = /^(?:(?:[a-z0-9-]+\.)*localhost|127\.0\.0\.1|\[::1\])(?::\d+)?$/;
const localOrigin = /^(?:https?|capacitor):\/\/(?:localhost|127\.0\.0\.1|\[::1\])(?::\d+)?$/;
