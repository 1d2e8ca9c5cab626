/**
 * The line with which a computer begins the list of the files that came with a message, at the message's end: one path a
 * line, in quotes.
 */
export const uploadedFilesMarker = "Uploaded files on this computer (original bytes):";
