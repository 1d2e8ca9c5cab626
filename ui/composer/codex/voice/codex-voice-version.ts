/** Whether a Codex that names itself like this, such as "codex-cli 0.167.0", can hold a conversation by voice. */
export const supportsCodexVoice = (version: string): boolean => {
  const [, major, minor] = /(?:^|\s)(\d+)\.(\d+)\.\d+/.exec(version) ?? [];
  return Number(major) > 0 || Number(minor) >= 167;
};
