import type { FailureTable } from "#engine/shared/failures.ts";

/** What stands against a file, mostly after its name. */
export const attachmentFailures = {
  empty: ["文件内容为空", "the file is empty"],
  typeUnsupported: [
    "仅支持 PNG、JPEG、WebP、GIF 图片或 PDF",
    "only PNG, JPEG, WebP and GIF images and PDFs are supported",
  ],
  noImage: ["请选择 PNG、JPEG、WebP 或 GIF 图片", "choose a PNG, JPEG, WebP or GIF image"],
  noPdf: ["请选择 PDF 文件", "choose a PDF"],
  pdfTooLarge: ["PDF 超过 {megabytes}MB", "PDF exceeds {megabytes} MB"],
  imageTooLarge: ["图片超过 {megabytes}MB", "image exceeds {megabytes} MB"],
  fileTooLarge: ["文件超过 {megabytes}MB", "file exceeds {megabytes} MB"],
  togetherTooLarge: ["附件合计超过 {megabytes}MB", "attachments exceed {megabytes} MB in total"],
  imageDamaged: ["图片内容损坏或无法读取尺寸", "the image is damaged or its size cannot be read"],
  tooManyPixels: ["图片像素超过移动端 1600 万限制", "image exceeds 16 megapixels"],
  clipboardNoImage: ["剪贴板内容不是图片", "the clipboard content is not an image"],
  typeDiffers: ["图片类型与实际内容不一致", "the image is not of the type it claims to be"],
  fileDataInvalid: ["文件数据无效", "the file could not be read"],
  imageDataInvalid: ["图片数据无效", "the image could not be read"],
  dataInvalid: ["移动端附件数据无效，请重新选择", "the file could not be read. Choose it again."],
  dataDiffers: ["附件信息与实际内容不一致，请重新选择", "the file has changed. Choose it again."],

  kindInvalid: ["附件类型无效", "This kind of attachment is unknown"],
  noVideos: ["当前对话不支持视频附件", "Videos cannot be attached to this conversation"],
  droppedInvalid: ["拖入文件数据无效", "The dropped files could not be read"],
  tooManyFiles: ["一次最多添加 {count} 个附件", "You can add up to {count} files at a time"],
  tooManyImages: ["一次最多添加 {count} 张图片", "You can add up to {count} images at a time"],

  idTaken: ["附件 ID 冲突，请移除后重新添加", "The attachment’s ID is taken. Remove it and add it again."],
  idInvalid: ["附件标识无效，请移除后重新添加", "The attachment’s ID is not valid. Remove it and add it again."],
  fileNameInvalid: ["附件文件标识无效", "The attachment’s file name is not valid"],
  storageFull: ["存储空间不足，附件未保存", "There is not enough storage on this device for the attachments."],
  storageNotOpened: ["无法打开附件存储", "The attachments on this device cannot be read or saved."],
  storageFailed: ["附件数据库操作失败", "The attachments on this device cannot be read or saved."],
  messageTooLarge: ["本次附件合计超过移动端 16MB 限制", "The attachments of this message exceed 16 MB in total."],
  notSynced: [
    "附件“{name}”尚未同步到此设备，请联网同步后重试",
    "The attachment “{name}” has not synced to this device yet. Go online, sync and try again.",
  ],
  damaged: ["附件“{name}”已损坏，请重新添加", "The attachment “{name}” is damaged. Add it again."],
  unsupportedHere: [
    "附件“{name}”不受移动端支持，请在原设备处理后重试",
    "The attachment “{name}” is not supported on phones. Continue on the device that added it.",
  ],
  notOpened: ["Attachment unavailable", "无法打开附件"],
  imageNotOpened: ["Image unavailable", "无法打开图片"],
  notRead: ["Could not read attachment", "无法读取附件"],

  previewSizeUnknown: ["无法读取图片尺寸", "The image’s size cannot be read"],
  previewTooLarge: ["图片超过移动端预览像素限制", "The image is too large for a preview"],
  previewNotDecoded: ["无法解码图片预览", "The image cannot be decoded"],
  previewNotDrawn: ["无法创建图片预览", "The preview cannot be drawn"],
  previewNotEncoded: ["无法编码图片预览", "The preview cannot be encoded"],

  arxivMissing: ["请输入 arXiv 编号或论文链接", "Enter an arXiv ID or the link of a paper"],
  arxivIdInvalid: ["arXiv 编号格式无效", "This is not a valid arXiv ID"],
  arxivLinkInvalid: ["arXiv 链接格式无效", "This is not a valid arXiv link"],
  arxivPathInvalid: ["arXiv 链接路径无效", "This is not a valid arXiv link"],
  arxivLinkTooLong: ["arXiv 链接过长", "The arXiv link is too long"],
  arxivOtherSite: [
    "只支持不含参数的 {site} HTTPS 论文链接",
    "Only HTTPS paper links of {site} without parameters are supported",
  ],
  arxivOtherPage: ["只支持 arXiv 的摘要页或 PDF 链接", "Only links to an arXiv abstract page or PDF are supported"],
  arxivTimeout: [
    "下载 arXiv 论文超时，请检查网络后重试",
    "The arXiv download timed out. Check your connection and try again.",
  ],
  arxivRefused: ["下载 arXiv 论文失败（HTTP {status}）", "The arXiv paper could not be downloaded (HTTP {status})"],
  arxivRedirected: [
    "arXiv 下载被重定向到非官方或不同论文地址",
    "The arXiv download was redirected to another site or paper",
  ],
  arxivNoPdf: ["arXiv 返回的内容不是有效 PDF", "arXiv did not return a valid PDF"],
  arxivTooLarge: ["arXiv PDF 超过 16MB 限制", "The arXiv PDF exceeds 16 MB"],
} as const satisfies FailureTable;
