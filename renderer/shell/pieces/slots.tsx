import type { Ref } from 'react'
import { componentSlot } from '#renderer/foundation/slots.ts'
import styles from './media.module.css'

interface ZoomableImageProps {
  /** In base64. */
  data: string
  mime: string
  alt: string
  ref?: Ref<HTMLDivElement>
}

/** Without its owner, the picture as large as there is room. */
export const ZoomableImage = componentSlot<ZoomableImageProps>(({ data, mime, alt, ref }) => (
  <div ref={ref} tabIndex={-1} className={styles.whole}>
    <img src={`data:${mime};base64,${data}`} alt={alt} />
  </div>
))
