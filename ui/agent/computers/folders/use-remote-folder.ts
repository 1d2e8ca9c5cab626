import { useEffect, useEffectEvent, useState } from "react";
import type { RemoteDevice } from "#engine/remote/devices/device-records.ts";
import { readListOf, readNumber, readOr, readRecord, readText } from "#engine/shared/read-data.ts";
import { useScopedRequest } from "#ui/shared/requests/use-scoped-request.ts";
import { pollRemoteCommand, type RequestTexts } from "../../requests/poll-remote-command.ts";

/** A folder of a computer with the folders in it, as far as they are loaded. */
export interface DirectoryListing {
  /** In the computer's own form. */
  readonly path: string;
  readonly parent: string | null;
  readonly directories: readonly string[];
  /** Where the next page begins. */
  readonly nextOffset: number | null;
}

const readListing = readRecord<DirectoryListing>(
  {
    path: readText,
    parent: readOr(readText, null),
    directories: readOr(readListOf(readText), []),
    nextOffset: readOr(readNumber, null),
  },
  {},
);

const texts: RequestTexts = {
  timedOut: "读取超时，请确认电脑在线后重试 / Timed out; check that the computer is online and retry",
  unlisted: "目录请求已失效，请重试 / Folder request expired; retry",
  failed: "无法读取目录 / Could not read folder",
};

/** Walks through the folders of a computer, from the given one on; an empty path is the home folder. */
export const useRemoteFolder = (device: RemoteDevice, initialDirectory: string) => {
  const request = useScopedRequest();
  const [listing, setListing] = useState<DirectoryListing | null>(null);
  const [asked, setAsked] = useState({ directory: initialDirectory, offset: 0 });
  const [typedPath, setTypedPath] = useState(initialDirectory);
  const [filter, setFilter] = useState("");

  const load = (directory: string, offset = 0): void => {
    setAsked({ directory, offset });
    void request.run(
      (signal) =>
        pollRemoteCommand(
          device,
          { action: "browse", directory, offset },
          { readAnswer: (result) => readListing(result.directory), texts, signal },
        ),
      (answer) => {
        setListing((shown) => appendPage(offset > 0 ? shown : null, answer));
        setTypedPath(answer.path);
        if (offset === 0) setFilter("");
      },
    );
  };
  const loadFirst = useEffectEvent(() => load(initialDirectory));
  useEffect(() => loadFirst(), []);

  return {
    listing,
    loading: request.busy,
    error: request.error,
    load,
    retry: () => load(asked.directory, asked.offset),
    typedPath,
    setTypedPath,
    filter,
    setFilter,
  };
};

/** While the pages come, folders can be added on the computer, and names then come twice. */
const appendPage = (shown: DirectoryListing | null, page: DirectoryListing): DirectoryListing => {
  const before = shown?.path === page.path ? shown.directories : [];
  return { ...page, directories: [...new Set([...before, ...page.directories])] };
};
