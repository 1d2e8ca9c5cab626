/**
 * Whether a text holds personal data or credentials. Such a text is never searched for, and asks models for no picture.
 * Whole messages are tested while their answer waits, so the time of every pattern grows no faster than the text.
 */
export const containsSensitiveText = (text: string): boolean => sensitivePatterns.some((pattern) => pattern.test(text));

const credentialPatterns: readonly RegExp[] = [
  /-----BEGIN [a-z ]*PRIVATE KEY-----/i,
  /\bAKIA[a-z0-9]{16}\b/i,
  /\bAIza[\w-]{30,}/i,
  /\bgh[oprsu]_[a-z0-9]{20,}/i,
  /\bglpat-[\w-]{16,}/i,
  /\bxox[abprs]-[a-z0-9-]{10,}/i,
  /\b[rs]k_live_[a-z0-9]{12,}/i,
  /\bsk-(?:proj-)?[\w-]{12,}/i,
  /\bbearer\s+[\w.-]{12,}/i,
  // A signed web token. Looked for from its first dot: its beginning may be repeated in one word without an end.
  /\.(?<=\beyJ[\w-]{5,}\.)[\w-]{8,}\.[\w-]{8,}/i,
  /\b[\da-f]{8}-[\da-f]{4}-[1-5][\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}\b/i,
  /\b(?:password|passwd|secret|confidential)\b|密码|口令|机密/i,
];

const sensitivePatterns: readonly RegExp[] = [
  ...credentialPatterns,
  /https?:\/\/|www\./i,
  // One character before the sign is enough. More would be tried from each letter of a long word.
  /[\w.+-]@[\w.-]+\.\w/,
  // A telephone number, and whatever else has as many digits.
  /(?:\d[\s().+-]*){6}\d/,
  /\b\d{1,5}\s+[a-z][a-z\s.'-]{1,50} (?:street|st|road|rd|avenue|ave|lane|ln|drive|dr|boulevard|blvd)\b/i,
  /\d{1,6}\s*(?:号|室|单元)/,
  /(?:我的|本人|我家|my)\s*(?:地址|住址|电话|手机号|账号|证件|家人|朋友|address|phone|account|family|friend)/i,
];
