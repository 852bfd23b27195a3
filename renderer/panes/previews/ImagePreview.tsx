/*
 * Shows a base64 picture with a caption and a zoom button, or a message in its place when it can't
 * be shown. Its weight is judged before anything is rendered, its pixel size only once the browser
 * has loaded it. What the browser finds goes into state, and the next render turns it into the
 * message.
 */
import { type ReactNode, type Ref, useState } from 'react'
import { ATTACHMENT_LIMITS } from '#core/records/images.ts'
import { isTooLarge } from '#renderer/foundation/attachments/images.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { base64ByteLength } from './pdf.ts'
import styles from './previews.module.css'

export interface ImagePreviewProps {
  /** In base64. */
  data: string
  mime: string
  alt: string
  /** Whoever has it knows that it is. */
  tooLarge?: boolean
  ref?: Ref<HTMLElement>
}

type Trouble = 'editor.preview_invalid' | 'editor.preview_too_large'

/** Fits its place; on request, as large as it is. */
export function ImagePreview({ data, mime, alt, tooLarge = false, ref }: ImagePreviewProps): ReactNode {
  useLocale()
  // Kept while the component stays mounted, so another picture in the same place opens with the
  // same zoom.
  const [isZoomed, setZoomed] = useState(false)
  // It names its picture, so that another one is judged afresh.
  const [found, setFound] = useState<{ data: string; trouble: Trouble } | null>(null)

  // Text that isn't base64 has no length and counts as 0 here. It passes as not too heavy, and the
  // image's `onError` is left to report it.
  const isHeavy = tooLarge || (base64ByteLength(data) ?? 0) > ATTACHMENT_LIMITS.bytes
  // Too heavy goes before all else. A finding about other data is ignored, not cleared.
  const trouble = isHeavy ? 'editor.preview_too_large' : found?.data === data ? found.trouble : null
  if (trouble) return <p role="status">{translate(trouble)}</p>
  return (
    <figure ref={ref} tabIndex={-1} className={styles.image} data-zoomed={isZoomed ? '' : undefined}>
      <div>
        <img
          src={`data:${mime};base64,${data}`}
          alt={alt}
          draggable={false}
          onError={() => setFound({ data, trouble: 'editor.preview_invalid' })}
          onLoad={({ currentTarget: { naturalWidth: width, naturalHeight: height } }) => {
            // A file of few bytes can still unpack to a huge picture, which the check of bytes
            // can't notice.
            if (isTooLarge({ width, height })) setFound({ data, trouble: 'editor.preview_too_large' })
          }}
        />
      </div>
      <figcaption>
        <span className="cut" title={alt}>
          {alt}
        </span>
        <Button variant="ghost" data-size="compact" onClick={() => setZoomed(!isZoomed)}>
          {translate(isZoomed ? 'editor.preview_zoom_out' : 'editor.preview_zoom')}
        </Button>
      </figcaption>
    </figure>
  )
}
