/** Where a request that was refused for its token gets a new one. */
export interface TokenSource {
  /** Null when the account is signed out; the same token when there is no newer one. */
  refreshAccessToken(oldToken?: string): Promise<string | null>;
}
