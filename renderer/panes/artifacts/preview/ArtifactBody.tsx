/*
 * Draws the body of an artifact in the cases that need more than plain text: while it loads, as a
 * framed page or drawing, and as something without text, such as a picture, a notebook or a PDF.
 * The caller has the content and decides which of these applies. Nothing here keeps state; a live
 * page reports back through the two callbacks.
 */
import type { ReactNode } from 'react'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { ForeignFrame } from '#renderer/kit/foreign/ForeignFrame.tsx'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import { classes } from '#renderer/kit/styled/classes.ts'
import { MarkdownView } from '#renderer/content/markdown/MarkdownView.tsx'
import styles from '#renderer/panes/artifacts/artifacts.module.css'
import type { TextFormat } from '#renderer/panes/artifacts/model/kinds.ts'
import type { FileKind } from '#renderer/panes/editor/kinds.ts'
import { ImagePreview } from '#renderer/panes/previews/ImagePreview.tsx'
import { NotebookPreview } from '#renderer/panes/previews/NotebookPreview.tsx'
import type { PdfContent } from '#renderer/panes/previews/pdf.ts'
import { LivePage } from './LivePage.tsx'
import { stillDrawing, stillPage } from './stillDocument.ts'

/**
 * The PDF code is imported only when such a file is to be shown, and a skeleton holds its place
 * until then.
 */
const PdfPreview = lazyPart<PdfContent & { name: string }>(
  async () => (await import('#renderer/panes/previews/PdfPreview.tsx')).PdfPreview,
  () => <Skeleton height={180} />,
)

export const LoadingBody = (): ReactNode => (
  <div role="status" className={styles.looked}>
    <span className={classes.unseen}>{translate('artifacts.loading')}</span>
    <Skeleton shape="text" lines={5} delay={150} />
  </div>
)

export interface PageProps {
  format: TextFormat
  title: string
  text: string
  /** Its scripts run. */
  isLive: boolean
  /**
   * The caller answers this by going back to the still page and taking the interactive switch
   * away. After onLeave the switch stays.
   */
  onLiveFail(): void
  onLeave(): void
}

/** A page or a drawing of the agent, alone in its frame. Another text is another page. */
export function FramedPage({ format, title, text, isLive, onLiveFail, onLeave }: PageProps): ReactNode {
  if (isLive) {
    return (
      <div className={styles.stage}>
        <LivePage key={text} title={title} html={text} onFail={onLiveFail} onLeave={onLeave} />
      </div>
    )
  }
  // Anything but 'svg' is taken as HTML here, so other formats must not be passed in.
  const document = format === 'svg' ? stillDrawing(text) : stillPage(text)
  return (
    <div className={styles.stage}>
      <ForeignFrame key={text} title={title} shows={{ document }} />
    </div>
  )
}

/** What has no text. */
export function LookedAt({ file, title }: { file: FileKind; title: string }): ReactNode {
  switch (file.kind) {
    case 'image':
      return <ImagePreview data={file.data} mime={file.mime} alt={title} />
    case 'notebook':
      return <NotebookPreview notebook={file.notebook} renderMarkdown={(text) => <MarkdownView text={text} />} />
    case 'pdf':
      // A PDF that is too large draws nothing.
      return file.content === 'too-large' ? null : <PdfPreview {...file.content} name={title} />
    default:
      return null
  }
}
