import type { CSSProperties, ReactNode } from 'react'
import type { BrandKey } from '#renderer/foundation/page/brands.ts'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { brandFallbackGlyph, type BrandKind } from './brandGlyphs.ts'
import type { BrandImage } from './logos.ts'
import styles from './marks.module.css'
import { useLogo } from './useLogo.ts'

/** Drawn with some air around it. */
const PADDED_BRANDS: ReadonlySet<string> = new Set<BrandKey>(['figma'])

/** Of one shade: it needs a ground of the other to be seen in both themes. */
const BRAND_TILES = { xai: 'dark', stepfun: 'light', novita: 'light' } as const satisfies Partial<
  Record<BrandKey, string>
>

const frame = (size: number) => ({ '--mark-size': `${size}px` }) as CSSProperties

const glyphSize = (size: number) => (size >= 40 ? 20 : size === 16 ? 13 : 15)

const Picture = ({ src, theme }: { src: string; theme?: 'light' | 'dark' }) => (
  <img src={src} alt="" draggable={false} data-on={theme} className={styles.picture} />
)

const Pictures = ({ image }: { image: BrandImage }) =>
  typeof image === 'string' ? (
    <Picture src={image} />
  ) : (
    <>
      <Picture src={image.dark} theme="dark" />
      <Picture src={image.light} theme="light" />
    </>
  )

export interface BrandMarkProps {
  /** Who it is. */
  name: string
  /** Whose logo: what `brandKeyFor` answers. */
  service?: BrandKey
  /** A picture of their own, which wins. */
  src?: BrandImage
  /** What they are: it decides which glyph stands for them without a logo. */
  kind: BrandKind
  /** In px. */
  size?: number
  /** The name isn't written beside it. */
  labelled?: boolean
  className?: string
}

/** The small square mark beside the name of an outside party. */
export function BrandMark({
  name,
  service,
  src,
  kind,
  size = 24,
  labelled = false,
  className,
}: BrandMarkProps): ReactNode {
  const logo = useLogo(src ? undefined : service)
  const image = src ?? logo
  const isGlyph = image === null
  const Glyph = brandFallbackGlyph(name, kind)
  const tile =
    service && Object.hasOwn(BRAND_TILES, service) ? BRAND_TILES[service as keyof typeof BRAND_TILES] : 'plain'
  return (
    <span
      {...(labelled ? { role: 'img', 'aria-label': name } : { 'aria-hidden': true })}
      data-size={size}
      data-kind={isGlyph ? 'fallback' : 'image'}
      data-padded={service && PADDED_BRANDS.has(service) ? '' : undefined}
      data-tile={logo ? tile : undefined}
      className={joinClasses(styles.mark, className)}
      style={frame(size)}
    >
      {isGlyph ? <Glyph size={glyphSize(size)} /> : image ? <Pictures image={image} /> : null}
    </span>
  )
}

export interface GlyphMarkProps {
  icon: ReactNode
  tone?: 'accent' | 'live' | 'attention' | 'violet' | 'rose' | (string & {})
  /** In px. */
  size?: number
  className?: string
}

/** An icon in the frame of a mark, for what has no logo. */
export const GlyphMark = ({ icon, tone = 'accent', size = 40, className }: GlyphMarkProps): ReactNode => (
  <span
    aria-hidden
    data-size={size}
    data-kind="glyph"
    data-tone={tone}
    className={joinClasses(styles.mark, className)}
    style={frame(size)}
  >
    {icon}
  </span>
)
