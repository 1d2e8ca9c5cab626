/** The colour that marks an account wherever several are shown, the same on every device. */
export const accountColor = (userId: string): string => {
  // FNV-1a, 32 bits.
  let hash = 2_166_136_261;
  for (const character of userId) hash = Math.imul(hash ^ character.charCodeAt(0), 16_777_619) >>> 0;
  return `hsl(${(hash % 360_000) / 1_000} 72% 65%)`;
};

export interface AccountColorStyle {
  readonly color?: string;
  readonly borderColor?: string;
  readonly backgroundColor?: string;
}

export const accountColorStyle = (color: string | null | undefined): AccountColorStyle =>
  color
    ? {
        color,
        borderColor: color,
        backgroundColor: `color-mix(in srgb, ${color} 12%, var(--app-background))`,
      }
    : {};
