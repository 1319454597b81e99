const AVATAR_EDGE = 512;
const AVATAR_QUALITY = 0.9;
const JPEG_PREFIX = "data:image/jpeg;base64,";

/** The picture's centred square as a small JPEG: to show at once, and in base64 to send. */
export async function resizeToAvatar(picture: string): Promise<{ dataUrl: string; bytes: string }> {
  const image = new Image();
  image.src = picture;
  await image.decode().catch(() => {
    throw new Error("That file could not be read as a picture.");
  });
  const canvas = Object.assign(document.createElement("canvas"), { width: AVATAR_EDGE, height: AVATAR_EDGE });
  const context = canvas.getContext("2d");
  if (!context) throw new Error("This window cannot resize a picture right now.");

  const { naturalWidth: width, naturalHeight: height } = image;
  const size = Math.max(1, Math.min(width, height));
  const centred = (side: number) => Math.round((side - size) / 2);
  context.imageSmoothingQuality = "high";
  context.drawImage(image, centred(width), centred(height), size, size, 0, 0, AVATAR_EDGE, AVATAR_EDGE);

  const dataUrl = canvas.toDataURL("image/jpeg", AVATAR_QUALITY);
  if (!dataUrl.startsWith(JPEG_PREFIX)) throw new Error("That picture could not be prepared for upload.");
  return { dataUrl, bytes: dataUrl.slice(JPEG_PREFIX.length) };
}
