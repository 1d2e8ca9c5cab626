const maxUrlLength = 8_192;

/** The address, or null when the text is none. (`URL.parse` and `URL.canParse` are missing in older web views.) */
export const parseUrl = (text: string, base?: string): URL | null => {
  try {
    return new URL(text, base);
  } catch {
    return null;
  }
};

/** The address in normal form if it is a public HTTPS address without credentials, else null. */
export const normalizePublicHttpsUrl = (value: unknown): string | null => {
  const url = typeof value === "string" && value.length <= maxUrlLength ? parseUrl(value.trim()) : null;
  if (url?.protocol !== "https:" || url.username || url.password || isPrivateHost(url.hostname)) return null;
  return url.href;
};

/** Names and addresses of this machine, its local network, or no single machine. */
export const isPrivateHost = (host: string): boolean => {
  const name = host.toLowerCase().replace(/\.$/, "");
  if (!name.includes(".") || name.startsWith("[")) return true;
  if (/\.(?:localhost|local|lan|internal|home\.arpa)$/.test(name)) return true;
  return isPrivateAddress(ipv4Numbers(name));
};

/** The four numbers of an address like "192.168.1.20"; none for any other host. */
export const ipv4Numbers = (host: string): readonly number[] => {
  const numbers = host.split(".").map((part) => (/^\d+$/.test(part) ? Number(part) : Number.NaN));
  return numbers.length === 4 && numbers.every((number) => number <= 255) ? numbers : [];
};

const isPrivateAddress = ([a = Number.NaN, b = 0, c = 0]: readonly number[]): boolean =>
  a === 0 ||
  a === 10 ||
  a === 127 ||
  a >= 224 ||
  (a === 100 && b >= 64 && b <= 127) ||
  (a === 169 && b === 254) ||
  (a === 172 && b >= 16 && b <= 31) ||
  (a === 192 && b === 0 && c === 0) ||
  (a === 192 && b === 168) ||
  (a === 198 && (b === 18 || b === 19));
