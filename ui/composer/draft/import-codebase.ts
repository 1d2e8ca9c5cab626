import { pickText } from "#engine/language/language-store.ts";
import { importOnlineCodebase } from "#ui/store/account/codebases.ts";
import { openPrompt } from "#ui/store/app-store.ts";

/** Asks for a public repository, which then goes with the next message. */
export const importCodebase = async (): Promise<void> => {
  const address = await openPrompt(
    pickText("输入公开代码仓库的 HTTPS 地址：", "Enter the HTTPS address of a public code repository:"),
  );
  if (address !== null) await importOnlineCodebase(address.trim());
};
