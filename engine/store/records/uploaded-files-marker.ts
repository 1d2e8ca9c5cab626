/**
 * The line with which a computer begins the list of the files that came with a message, at the message's end: one path a
 * line, in quotes.
 */
export const uploadedFilesMarker = "Uploaded files on this computer (original bytes):";

/** The attachments that no such list names. The path of each that it names holds the attachment's id. */
export const withoutUploadedFiles = <File extends { readonly id: string }>(
  attachments: readonly File[],
  message: string,
): readonly File[] => {
  const start = message.indexOf(uploadedFilesMarker);
  const isListed = ({ id }: File): boolean => start >= 0 && message.includes(id, start);
  return attachments.some(isListed) ? attachments.filter((file) => !isListed(file)) : attachments;
};
