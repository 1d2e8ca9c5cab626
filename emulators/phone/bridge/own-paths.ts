/** What the phone's server has besides the app's page. */
export const ownPaths = {
  /** The page's web socket to the native side, and the requests that carry what is too long for it. */
  native: "/_phone/native",
  script: "/_phone/phone.js",
  /** Leads on to the address in the parameter "to", which only a phone understands. */
  link: "/_phone/link",
  /** Where a tab ends whose phone another tab has taken. */
  elsewhere: "/_phone/elsewhere",
  /** The public bridge script's own path for requests that the phone is to send. */
  nativeHttp: "/_capacitor_http_interceptor_",
} as const;
