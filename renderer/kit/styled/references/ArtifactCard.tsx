/** What came out of the work, as cards or rows, and the tiles that begin something new. */
import { ChartColumn, Eye, FileText } from 'lucide-react'
import { createElement, type MouseEventHandler, type ReactNode } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { icon } from '#renderer/kit/icons/icon.tsx'
import { FileIcon, type Icon, PlusIcon } from '#renderer/kit/icons/icons.ts'
import styles from './artifacts.module.css'
import { CodeHostGlyph, type CodeHostGlyphName } from './CodeHostGlyph.tsx'
import { InternalLink } from './Links.tsx'

/**
 * Looked up before `glyphs`. The keys of both tables are plain strings, so the compiler doesn't
 * notice a misspelt or forgotten kind; such a kind gets no glyph at all.
 */
const codeHost: Partial<Record<string, CodeHostGlyphName>> = {
  'pull-request': 'git-pull-request',
  branch: 'git-branch',
}
const glyphs: Partial<Record<string, Icon>> = {
  document: icon(FileText),
  report: icon(ChartColumn),
  preview: icon(Eye),
  file: FileIcon,
}

export type ArtifactKind = 'pull-request' | 'branch' | 'document' | 'report' | 'preview' | 'file'
export type ArtifactLayout = 'grid' | 'list'

/**
 * Tries the code host's drawings first, then the general icons: "branch" ends at the first table,
 * "report" falls through to the second. A kind in neither gives null.
 */
export function ArtifactKindGlyph({ kind, size = 16 }: { kind: ArtifactKind; size?: number }): ReactNode {
  const name = codeHost[kind]
  if (name) return <CodeHostGlyph name={name} size={size} />
  const Glyph = glyphs[kind]
  return Glyph ? <Glyph size={size} /> : null
}

/**
 * What a card shows and where it leads. `href` and `onOpen` go to InternalLink, which decides
 * between a link, a button and plain text; `previewUnavailable` is seen in the grid layout alone,
 * and there when `preview` is absent.
 */
export interface ArtifactCardProps {
  kind: ArtifactKind
  kindWord: string
  title: string
  meta?: string
  owner?: string
  preview?: { src: string; alt: string }
  /** Why there is no picture. */
  previewUnavailable?: string
  href?: string
  onOpen?(): void
  /**
   * Sets the level of the title's heading, so that a card fits the outline of the page around it;
   * 3 if left out.
   */
  headingLevel?: 1 | 2 | 3 | 4 | 5 | 6
  layout?: ArtifactLayout
  menu?: ReactNode
  onContextMenu?: MouseEventHandler<HTMLElement>
  className?: string
}

export function ArtifactCard({
  kind,
  kindWord,
  title,
  meta,
  owner,
  preview,
  previewUnavailable,
  href,
  onOpen,
  headingLevel = 3,
  layout = 'grid',
  menu,
  onContextMenu,
  className,
}: ArtifactCardProps): ReactNode {
  // The grid has room for a glyph of 28 px and the reason why there is no picture; a list row gets
  // 18 px and no reason.
  const isGrid = layout === 'grid'
  // The title is heard once.
  const alt = preview && preview.alt.trim() !== title.trim() ? preview.alt : ''
  // Only the title is inside the link. The menu is put beside it further down, so its buttons are
  // never nested in a link or another button.
  const link = (
    <InternalLink href={href} onOpen={onOpen} className={styles.link}>
      <span dir="auto" className={styles.title}>
        {title}
      </span>
    </InternalLink>
  )
  return (
    <article data-layout={layout} className={joinClasses(styles.card, className)} onContextMenu={onContextMenu}>
      <div data-kind={kind} className={styles.preview}>
        {preview ? (
          <img src={preview.src} alt={alt} draggable={false} />
        ) : (
          <div className={styles.placeholder}>
            <ArtifactKindGlyph kind={kind} size={isGrid ? 28 : 18} />
            {isGrid && previewUnavailable ? <span>{previewUnavailable}</span> : null}
          </div>
        )}
      </div>
      <div className={styles.body}>
        <p className={styles.kind}>
          <ArtifactKindGlyph kind={kind} size={14} />
          {kindWord}
        </p>
        {createElement(`h${headingLevel}`, { className: styles.heading }, link)}
        {meta || owner ? (
          <p className={styles.meta}>
            {meta ? <span>{meta}</span> : null}
            {owner ? <span>{owner}</span> : null}
          </p>
        ) : null}
      </div>
      {menu ? <div className={styles.menu}>{menu}</div> : null}
    </article>
  )
}

interface ArtifactCardSkeletonProps {
  layout?: ArtifactLayout
  className?: string
}

/**
 * Stands in while a card is loading, with the card's own classes and layout attribute so that it
 * takes the same styles. It is hidden from screen readers. The widths of the three lines are also
 * their keys and must differ from one another.
 */
export const ArtifactCardSkeleton = ({ layout = 'grid', className }: ArtifactCardSkeletonProps): ReactNode => (
  <div aria-hidden data-layout={layout} className={joinClasses(styles.card, className)}>
    <div className={joinClasses(styles.preview, styles.bone)} />
    <div className={styles.body}>
      {['30%', '80%', '50%'].map((width) => (
        <div key={width} className={joinClasses(styles.line, styles.bone)} style={{ width }} />
      ))}
    </div>
  </div>
)

export interface MakeTileProps {
  title: string
  description?: string
  icon?: ReactNode
  onStart(): void
  className?: string
}

/**
 * The plus sign appears when `icon` is undefined; null leaves the tile without one. `onStart` is
 * called without the click event, and the button type keeps the tile from submitting a form around
 * it.
 */
export const MakeTile = ({
  title,
  description,
  icon: own = <PlusIcon size={18} />,
  onStart,
  className,
}: MakeTileProps): ReactNode => (
  <button type="button" className={joinClasses(styles.tile, className)} onClick={() => onStart()}>
    {own}
    <span className={styles.words}>
      <span className={styles.name}>{title}</span>
      {description ? <span className={styles.description}>{description}</span> : null}
    </span>
  </button>
)
