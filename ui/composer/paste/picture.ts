/** The back end refuses a longer item of a prompt. */
const MAX_DATA_URL_CHARS = 1_000_000;
/** Base64 takes four characters for three bytes, behind a short head that names the type. */
const MAX_BYTES = ((MAX_DATA_URL_CHARS - 100) * 3) / 4;

const JPEG_QUALITY = 0.85;
const SCALE_STEP = 0.8;

/** The picture itself where it fits into a prompt; otherwise a JPEG of it, scaled down until it does. */
export async function fitPicture(picture: Blob): Promise<Blob> {
  if (picture.size <= MAX_BYTES) return picture;
  const bitmap = await createImageBitmap(picture);
  try {
    for (let scale = 1; ; scale *= SCALE_STEP) {
      const scaled = await toJpeg(bitmap, scale);
      if (scaled.size <= MAX_BYTES) return scaled;
    }
  } finally {
    bitmap.close();
  }
}

function toJpeg(bitmap: ImageBitmap, scale: number): Promise<Blob> {
  const canvas = new OffscreenCanvas(Math.ceil(bitmap.width * scale), Math.ceil(bitmap.height * scale));
  const context = canvas.getContext('2d');
  if (!context) throw new Error('The picture is too large to be drawn');
  // JPEG would make what is transparent black.
  context.fillStyle = 'white';
  context.fillRect(0, 0, canvas.width, canvas.height);
  context.imageSmoothingQuality = 'high';
  context.drawImage(bitmap, 0, 0, canvas.width, canvas.height);
  return canvas.convertToBlob({ type: 'image/jpeg', quality: JPEG_QUALITY });
}

export function blobToDataURL(blob: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(reader.error ?? new Error('FileReader failed'));
    reader.readAsDataURL(blob);
  });
}
