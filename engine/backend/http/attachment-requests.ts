/** Where the bytes of attachments travel. Lists, signatures and removals have other paths. */
export const attachmentUploadPath = /\/storage\/v1\/object\/attachments\/./;
export const attachmentDownloadPath = /\/storage\/v1\/object\/(?:authenticated\/)?attachments\/./;

export const isAttachmentUpload = (method: string, path: string): boolean =>
  /^(?:POST|PUT)$/i.test(method) && attachmentUploadPath.test(path);
