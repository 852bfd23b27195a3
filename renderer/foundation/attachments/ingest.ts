/** Taking in the files that somebody pastes, drops or chooses. */
import { ATTACHMENT_LIMITS } from '#core/records/images.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { newOperationKey } from '#renderer/foundation/thread/commands/frame.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import {
  downscaleImage,
  headBytes,
  imageSizeOf,
  isTooLarge,
  sniffImageType,
  toBase64,
  uniqueImageName,
} from './images.ts'
import {
  type AttachmentItem,
  dataUrl,
  formatSize,
  type ImageItem,
  type ImageType,
  imageBytes,
  inMegabytes,
  isFile,
  isImage,
} from './items.ts'
import { checkCloudTextFiles, textFileLimits } from './textFiles.ts'

/**
 * A file whose path is already attached appears in neither list, so the two can hold fewer entries
 * than files came in.
 */
export interface Ingested {
  added: AttachmentItem[]
  /** Why others were left out, for the person. */
  refused: string[]
}

const { count, total, bytes: eachBytes, side } = ATTACHMENT_LIMITS

/**
 * Judged by the ending of the name alone, in either case. It decides only whether a file keeps its
 * `clip`, not whether it is taken.
 */
const recordings = /\.(aac|aiff?|flac|m4a|mid|mp3|oga|ogg|opus|wav|weba|wma|avi|m4v|mkv|mov|mp4|mpe?g|ogv|webm|wmv)$/i

/**
 * `pathOf` tells where on this computer a file lies, if it lies anywhere. `isCloud`: the message leaves this computer,
 * where paths mean nothing, so files travel as text.
 */
export async function ingestFiles(
  files: Iterable<File>,
  items: readonly AttachmentItem[],
  pathOf: (file: File) => string | null | Promise<string | null>,
  isCloud: boolean,
): Promise<Ingested> {
  const added: AttachmentItem[] = []
  const refused: string[] = []
  // One file after the other, because each is checked against what the earlier ones have used up.
  // Run side by side, two files could both claim the last free place or the same name.
  for (const file of files) {
    const name = file.name.trim() || translate('composer.image_pasted')
    const type = await typeOf(file)
    const all = [...items, ...added]
    const taking = type
      ? takeImage(file, name, type, all, isCloud)
      : isCloud
        ? takeText(file, name, all)
        : takePath(file, name, all, pathOf)
    // The three ways of taking are async, so whatever fails in them arrives here as a rejection.
    // It becomes a refusal of this one file, and the loop goes on with the next.
    const result = await taking.catch(() =>
      refusal(
        type ? 'composer.images_unreadable' : isCloud ? 'composer.cloud_file_format' : 'composer.file_unknown',
        name,
      ),
    )
    // A string is a reason for the person, an object is a new attachment, and null is dropped
    // without a word.
    if (typeof result === 'string') refused.push(result)
    else if (result) added.push(result)
  }
  return { added, refused }
}

/** Null for what is no picture. A folder can't be read, and has a path all the same. */
async function typeOf(file: File): Promise<ImageType | null> {
  const head = await file
    .slice(0, headBytes)
    .arrayBuffer()
    .catch(() => new ArrayBuffer(0))
  // Nothing tells an empty picture from other empty files but its name, by which the browser goes.
  const isEmptyImage = file.size === 0 && file.type.startsWith('image/')
  // The PNG type for an empty picture only leads it to `takeImage`, which refuses it for its size
  // before the type is used.
  return isEmptyImage ? 'image/png' : sniffImageType(new Uint8Array(head))
}

const refusal = (key: TextKey, name: string) => translate(key, { name })

/** What the pictures weigh, and in the cloud the files too. */
const usedBytes = (items: readonly AttachmentItem[], isCloud: boolean) =>
  imageBytes(items) + (isCloud ? items.filter(isFile).reduce((sum, { source }) => sum + (source?.bytes ?? 0), 0) : 0)

const namesOf = (items: readonly AttachmentItem[]) => new Set(items.map(({ name }) => name))

async function takeText(file: File, name: string, all: readonly AttachmentItem[]): Promise<AttachmentItem | string> {
  // All of this is known without reading the file. Pasted texts count towards the number of items
  // here, though not towards the bytes. A name already taken is refused, while a picture would get
  // a new one.
  const isRefused =
    file.size === 0 ||
    name.length > 160 ||
    all.length >= count ||
    usedBytes(all, true) + file.size > total ||
    namesOf(all).has(name)
  if (isRefused) return refusal('composer.cloud_file_limits', name)
  if (file.size > textFileLimits.bytes) return refusal('composer.cloud_text_limits', name)
  const source = { mime: 'text/plain', dataBase64: await toBase64(file), bytes: file.size }
  const item: AttachmentItem = { id: newOperationKey(), kind: 'file', name, path: name, source }
  // Checked together with everything attached so far; what the check returns, unless null, goes
  // back in place of the item.
  return checkCloudTextFiles([...all, item]) ?? item
}

async function takePath(
  file: File,
  name: string,
  all: readonly AttachmentItem[],
  pathOf: (file: File) => string | null | Promise<string | null>,
): Promise<AttachmentItem | string | null> {
  const path = await pathOf(file)
  if (!path) return refusal('composer.file_unknown', name)
  // Covers files attached earlier as well as those taken in this same round, since `all` holds
  // both.
  if (all.some((item) => isFile(item) && item.path === path)) return null
  const item: AttachmentItem = { id: newOperationKey(), kind: 'file', name, path }
  return recordings.test(name) ? { ...item, clip: file } : item
}

async function takeImage(
  file: File,
  name: string,
  type: ImageType,
  all: readonly AttachmentItem[],
  isCloud: boolean,
): Promise<ImageItem | string> {
  // In the cloud files and pasted texts take up places too; otherwise only pictures do. The
  // comparison is `>=` because this picture would be one more.
  const counted = isCloud ? all : all.filter(isImage)
  if (counted.length >= count) return translate('composer.images_count', { count })
  if (file.size === 0) return refusal(isCloud ? 'composer.cloud_file_limits' : 'composer.images_unreadable', name)

  const used = usedBytes(all, isCloud)
  // The budget is the smaller of the two limits: if one picture may have 5 MB but only 3 MB of the
  // total are left, it is 3 MB. With nothing left, no smaller version is made, and the check of
  // the total below refuses the picture.
  const image = await readImage(file, type, Math.min(eachBytes, total - used), total - used)
  // Named only now, because making it smaller can change its type: `photo.png` written as WebP
  // becomes `photo.webp`. It takes `file.name`, so that a nameless picture gets the stem
  // `uniqueImageName` has for it.
  const own = uniqueImageName(file.name, namesOf(all), image.mime)
  // These checks catch pictures that came back whole because no smaller version could be made.
  if (image.bytes > eachBytes) {
    return translate('composer.images_each', { name: own, size: inMegabytes(eachBytes) })
  }
  if (used + image.bytes > total) return translate('composer.images_total', { size: inMegabytes(total) })
  const { size, ...rest } = image
  if (!size) return refusal('composer.images_unreadable', own)
  if (isTooLarge(size)) return translate('composer.images_side', { name: own, side })
  return { id: newOperationKey(), kind: 'image', name: own, ...rest, ...size }
}

/** The picture with what is known of it, made smaller if it must be and can be. */
async function readImage(file: File, mime: ImageType, budget: number, left: number) {
  const dataBase64 = await toBase64(file)
  const url = dataUrl(mime, dataBase64)
  const size = await imageSizeOf(url, file)
  const whole = { mime, dataBase64, bytes: file.size, url, size }
  // A size that can't be found doesn't count as too large, so such a picture can pass as it is;
  // `takeImage` then refuses it for its missing size.
  const fits = file.size <= eachBytes && file.size <= left && !(size && isTooLarge(size))
  // Also needed when the bytes fit but the sides don't: scaling then starts at 1, and `scaledSize`
  // brings the picture within the limits.
  const smaller = fits ? null : await downscaleImage(file, mime, url, budget)
  if (!smaller) return whole

  const { width, height, original } = smaller
  const [from, to] = [formatSize(file.size), formatSize(smaller.file.size)]
  const data = await toBase64(smaller.file)
  // Type, bytes, address and size must all come from the new file, as its encoding may differ from
  // the one that came in.
  return {
    mime: smaller.mime,
    dataBase64: data,
    bytes: smaller.file.size,
    url: dataUrl(smaller.mime, data),
    size: { width, height },
    resized: {
      originalBytes: file.size,
      bytes: smaller.file.size,
      originalWidth: original.width,
      originalHeight: original.height,
      width,
      height,
      summary: translate('composer.image_resized', { from, to, width, height }),
    },
  }
}
