/*
 * Checks how repository addresses are parsed, how a service's answer is read and how names are
 * made, all without a network. Addresses and answers are plain literals handed straight to the
 * functions, so a table row is the whole set-up of its case. Refusals are compared with the text
 * that failureText makes of the expected failure, which tells one refusal from another.
 */
import { expect, test } from "vitest";
import { codebaseFailures } from "#engine/language/failures/codebase-failures.ts";
import { failureText } from "#engine/shared/failures.ts";
import { parseRepositoryUrl, readRepositoryMetadata, workspaceNameFromRepo } from "./repository-source.ts";

// Each row holds what is typed, then the source, the metadata address and the archive address
// expected of it. The first row also covers blanks, capitals in the host, a ".git" ending and a
// closing slash.
test.each([
  [
    " https://GitHub.com/owner/repo.git/ ",
    "https://github.com/owner/repo",
    "https://api.github.com/repos/owner/repo",
    "https://api.github.com/repos/owner/repo/zipball/a%2Fb",
  ],
  [
    "https://gitlab.com/group/sub/project",
    "https://gitlab.com/group/sub/project",
    "https://gitlab.com/api/v4/projects/group%2Fsub%2Fproject",
    "https://gitlab.com/api/v4/projects/group%2Fsub%2Fproject/repository/archive.zip?include_lfs_blobs=false&sha=a%2Fb",
  ],
  [
    "https://bitbucket.org/owner/repo",
    "https://bitbucket.org/owner/repo",
    "https://api.bitbucket.org/2.0/repositories/owner/repo",
    "https://bitbucket.org/owner/repo/get/a%2Fb.zip",
  ],
  [
    "https://gitee.com/owner/渡轮",
    "https://gitee.com/owner/%E6%B8%A1%E8%BD%AE",
    "https://gitee.com/api/v5/repos/owner/%E6%B8%A1%E8%BD%AE",
    "https://gitee.com/owner/%E6%B8%A1%E8%BD%AE/repository/archive/a%2Fb.zip",
  ],
  [
    "https://codeberg.org/owner/repo",
    "https://codeberg.org/owner/repo",
    "https://codeberg.org/api/v1/repos/owner/repo",
    "https://codeberg.org/api/v1/repos/owner/repo/archive/a%2Fb.zip",
  ],
])("knows what to ask for %s", (typed, source, metadataUrl, archiveUrl) => {
  const parsed = parseRepositoryUrl(typed);
  expect(parsed).toMatchObject({ source, metadataUrl });
  // The slash in the branch must come out as %2F, or it would split the branch into two path
  // segments.
  expect(parsed.archiveUrl("a/b")).toBe(archiveUrl);
});

// The checks run in a fixed order and the first that fails decides the message, so each address
// has to pass those before its own. "a%2F..%2Fb" is one segment until decoded, and ".git" is
// acceptable until its ending is removed.
test.each([
  ["  ", codebaseFailures.addressMissing],
  [`https://github.com/owner/${"r".repeat(2_048)}`, codebaseFailures.addressTooLong],
  ["owner/repo", codebaseFailures.addressInvalid],
  ["http://github.com/owner/repo", codebaseFailures.notHttps],
  ["https://token@github.com/owner/repo", codebaseFailures.addressWithLogin],
  ["https://github.com:8443/owner/repo", codebaseFailures.addressWithExtras],
  ["https://github.com/owner/repo?tab=readme", codebaseFailures.addressWithExtras],
  ["https://gist.github.com/owner/repo", codebaseFailures.otherHost],
  ["https://github.com/", codebaseFailures.noRepositoryPage],
  ["https://github.com/owner/repo/tree/main", codebaseFailures.noRepositoryPage],
  ["https://gitlab.com/project", codebaseFailures.noProjectPage],
  ["https://github.com/owner/%ff", codebaseFailures.pathEncodingInvalid],
  ["https://github.com/owner/a%2F..%2Fb", codebaseFailures.pathInvalid],
  ["https://github.com/owner/.git", codebaseFailures.nameMissing],
])("refuses %s", (typed, failure) => {
  expect(() => parseRepositoryUrl(typed)).toThrow(failureText(failure));
});

test("reads what each service tells of a repository", () => {
  const read = (host: string, answer: unknown) =>
    readRepositoryMetadata(parseRepositoryUrl(`https://${host}/a/b`), answer);
  expect(read("github.com", { default_branch: " main " })).toEqual({ branch: "main", revision: "main" });
  expect(read("bitbucket.org", { mainbranch: { name: "trunk" } })).toEqual({ branch: "trunk", revision: "trunk" });
  // An answer that is no object, lacks the field, or holds a blank or a control character ends in
  // the same failure.
  for (const answer of [null, [], {}, { default_branch: " " }, { default_branch: "a\nb" }]) {
    expect(() => read("gitee.com", answer)).toThrow(failureText(codebaseFailures.noBranch));
  }
});

test("names a codebase after its repository", () => {
  // The last name shrinks to a single dash, then to nothing, and so gets the fallback.
  expect(["-ferry  times!.git", "渡轮.js", "!?"].map(workspaceNameFromRepo)).toEqual([
    "ferry-times",
    "渡轮.js",
    "codebase",
  ]);
});
