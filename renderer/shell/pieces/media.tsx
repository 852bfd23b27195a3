/** Pictures and clips that go with a message: small where they stand, whole in a sheet. */
import { type ReactNode, useEffect, useMemo, useRef, useState } from 'react'
import { isTooLarge } from '#renderer/foundation/attachments/images.ts'
import { mediaTypeForPath } from '#renderer/foundation/attachments/mediaTypes.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { parseImageDataUrl } from '#renderer/foundation/wire/images.ts'
import { SheetDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { ZoomableImage } from './slots.tsx'
import styles from './media.module.css'

/**
 * The role "status" lets a screen reader announce the text when it takes the place of a picture or
 * player.
 */
const Unavailable = ({ children }: { children: ReactNode }) => (
  <span role="status" className={styles.unavailable}>
    {children}
  </span>
)

interface ImageThumbnailProps {
  /** A data address. */
  src: string
  name: string
  alt?: string
  /** It fills what it stands in. */
  compact?: boolean
}

/**
 * These are keys of texts, so a stored trouble can go straight to `translate`.
 */
type ImageTrouble = 'editor.preview_invalid' | 'editor.preview_too_large'

/**
 * Shows a button with the small picture, which opens the sheet, or else a line with the name and
 * the reason. Trouble is found at three points: the address doesn't parse, the browser can't
 * decode it, or it loads and proves too large.
 */
export function ImageThumbnail({ src, name, alt = name, compact = false }: ImageThumbnailProps): ReactNode {
  useLocale()
  const image = useMemo(() => parseImageDataUrl(src), [src])
  // Keeps the address that failed next to the reason. When `src` changes, the old failure no
  // longer matches and the new picture gets its own try, with no reset needed.
  const [failed, setFailed] = useState<{ src: string; why: ImageTrouble } | null>(null)
  const zoomed = useRef<HTMLDivElement>(null)

  if (!image || failed?.src === src) {
    const why = translate(image && failed ? failed.why : 'editor.preview_invalid')
    return <Unavailable>{translate('common.pair', { a: name, b: why })}</Unavailable>
  }

  const thumbnail = (
    <button
      type="button"
      className={styles.thumbnail}
      data-compact={compact ? '' : undefined}
      aria-label={translate('media.preview', { name })}
      title={name}
    >
      <img
        src={src}
        alt={alt}
        loading="lazy"
        decoding="async"
        draggable={false}
        onError={() => setFailed({ src, why: 'editor.preview_invalid' })}
        onLoad={({ currentTarget: { naturalWidth: width, naturalHeight: height } }) => {
          // The size in pixels is known only once the picture has loaded. One 8001 wide and 1
          // high, for example, loads without an error and is turned down here.
          if (isTooLarge({ width, height })) setFailed({ src, why: 'editor.preview_too_large' })
        }}
      />
    </button>
  )
  // The sheet wants the bare data, so all up to the first comma is cut:
  // "data:image/png;base64,AAAA" becomes "AAAA".
  return (
    <SheetDialog trigger={thumbnail} title={name} closeLabel={translate('action.close')} initialFocus={zoomed}>
      <ZoomableImage ref={zoomed} data={src.slice(src.indexOf(',') + 1)} mime={image.mime} alt={alt} />
    </SheetDialog>
  )
}

interface ClipMediaProps {
  kind: 'video' | 'audio'
  src: string
  name: string
  onError?(): void
}

/**
 * `kind` is renamed with a capital because JSX takes a lowercase tag literally; so the variable's
 * value, "video" or "audio", becomes the element.
 */
export function ClipMedia({ kind: Player, src, name, onError }: ClipMediaProps): ReactNode {
  return (
    <Player
      className={styles.clip}
      {...{ src, onError }}
      controls
      preload="metadata"
      aria-label={name}
      {...(Player === 'video' && { playsInline: true })}
    />
  )
}

interface ClipProps {
  file: Blob
  name: string
}

export function ClipPlayer({ file, name }: ClipProps): ReactNode {
  useLocale()
  const [src, setSrc] = useState<string | null>(null)
  // Holds the refused address, not a flag: another file gets another address and is tried again.
  const [refused, setRefused] = useState<string | null>(null)
  // An object address keeps its blob in memory until it is revoked, so the cleanup does that when
  // the file changes or the player goes away.
  useEffect(() => {
    const address = URL.createObjectURL(file)
    setSrc(address)
    return () => URL.revokeObjectURL(address)
  }, [file])

  // The address is made in an effect, so the first drawing has none yet.
  if (src === null) return null
  if (refused === src) return <Unavailable>{translate('media.playback_unavailable')}</Unavailable>
  // Goes by the name, not by the blob's own type; a name with no known type is played as audio.
  const kind = mediaTypeForPath(name)?.startsWith('video/') ? 'video' : 'audio'
  return <ClipMedia {...{ kind, src, name }} onError={() => setRefused(src)} />
}

export function ClipPlayerDialog({ file, name }: ClipProps): ReactNode {
  useLocale()
  // The focus moves to the box around the player when the sheet opens. Its tabIndex of -1 lets it
  // take the focus without becoming a stop for Tab.
  const player = useRef<HTMLDivElement>(null)
  const link = (
    <button type="button" className={styles.name} aria-label={translate('media.preview', { name })} title={name}>
      {name}
    </button>
  )
  return (
    <SheetDialog
      trigger={link}
      title={name}
      description={translate('media.file_reference')}
      closeLabel={translate('action.close')}
      initialFocus={player}
    >
      <div ref={player} tabIndex={-1}>
        <ClipPlayer {...{ file, name }} />
      </div>
    </SheetDialog>
  )
}
