/** How the gallery arranges what it shows. */
import type { ReactNode } from 'react'
import { isFilled } from '#renderer/foundation/slots.ts'
import { Surface } from '#renderer/kit/styled/Surface.tsx'
import styles from './gallery.module.css'

interface PanelProps {
  /** Its picture is called so. */
  name: string
  /**
   * Left out or empty, no `h2` is drawn; `name` doesn't step in for it, unlike the caption of a
   * `Block`.
   */
  heading?: string
  children: ReactNode
}

export const Panel = ({ name, heading, children }: PanelProps): ReactNode => (
  <Surface surface="glass" className={styles.panel} data-gallery-panel={name}>
    {heading && <h2>{heading}</h2>}
    {children}
  </Surface>
)

interface BlockProps {
  name: string
  caption?: string
  wide?: boolean
  /** The slot without which there is nothing to show. */
  needs?: object
  children: ReactNode
}

/**
 * Without `needs` the block is drawn in any case; with it, only once that slot is filled.
 * `caption` falls back to `name` only when it is undefined, so an empty one stays empty.
 */
export function Block({ name, caption = name, wide = false, needs, children }: BlockProps): ReactNode {
  if (needs && !isFilled(needs)) return null
  // React leaves out an attribute that is undefined but writes an empty one, so `data-wide` is
  // there only for wide blocks.
  return (
    <div className={styles.block} data-gallery-static={name} data-wide={wide ? '' : undefined}>
      <p className={styles.caption}>{caption}</p>
      {children}
    </div>
  )
}

export const Wall = ({ children }: { children: ReactNode }): ReactNode => <div className={styles.wall}>{children}</div>

export const Row = ({ children }: { children: ReactNode }): ReactNode => <div className={styles.row}>{children}</div>
