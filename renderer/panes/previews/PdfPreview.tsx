/*
 * Opens a PDF document and draws one of its pages on a canvas, with buttons to leaf back and
 * forward. `useDocument` owns the opened document and closes it when the content changes or the
 * preview goes. Each change of document or page starts a drawing, and a failure in opening or
 * drawing ends in the same message.
 */
import type { PDFDocumentProxy } from 'pdfjs-dist'
import { type ReactNode, useEffect, useRef, useState } from 'react'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { ChevronLeftIcon, ChevronRightIcon } from '#renderer/kit/icons/icons.ts'
import { bytesOf, type PdfContent } from './pdf.ts'
import { drawPage, openPdf } from './pdfReader.ts'
import styles from './previews.module.css'

/** One page at a time. Whoever shows it fetches it late. */
export function PdfPreview({ content, encoded, name }: PdfContent & { name: string }): ReactNode {
  useLocale()
  const { document, hasFailed, fail } = useDocument({ content, encoded })
  const [number, setNumber] = useState(1)
  // Pages count from 1, so number 0 matches none and the preview is busy until a first drawing is
  // reported.
  const [shown, setShown] = useState({ number: 0, text: '' })
  const canvas = useRef<HTMLCanvasElement>(null)

  // While loading this is 0, which makes the page 1 and disables both buttons. If page 5 was
  // chosen and the new document has 3, page 3 is shown, and back leads to 2.
  const pages = document?.numPages ?? 0
  // The file may have become shorter.
  const page = Math.min(number, Math.max(1, pages))
  useEffect(() => {
    if (!document || !canvas.current) return
    // The function that `drawPage` returns is the effect's cleanup: it breaks off the old drawing
    // before another uses the same canvas.
    return drawPage(document, page, canvas.current, {
      // Called first with an empty text once the picture stands, then again if the page has words.
      // Until then the canvas is labelled with the name.
      drawn: (text) => setShown({ number: page, text }),
      failed: fail,
    })
  }, [document, page, fail])

  if (hasFailed) return <p role="status">{translate('artifacts.preview_unavailable')}</p>
  const isDrawn = document !== null && shown.number === page
  return (
    <figure className={styles.pdf} aria-busy={!isDrawn}>
      <figcaption>
        <IconButton
          data-size="compact"
          label={translate('nav.back')}
          icon={<ChevronLeftIcon size={16} />}
          disabled={page === 1}
          focusableWhenDisabled
          onClick={() => setNumber(page - 1)}
        />
        <span aria-live="polite">
          {document ? `${formatNumber(page)} / ${formatNumber(pages)}` : translate('composer.menu_loading')}
        </span>
        <IconButton
          data-size="compact"
          label={translate('nav.forward')}
          icon={<ChevronRightIcon size={16} />}
          disabled={page >= pages}
          focusableWhenDisabled
          onClick={() => setNumber(page + 1)}
        />
      </figcaption>
      <canvas
        ref={canvas}
        role="img"
        aria-label={(isDrawn && shown.text) || name}
        data-hidden={isDrawn ? undefined : ''}
      />
    </figure>
  )
}

function useDocument({ content, encoded }: PdfContent) {
  // Null while opening; an entry without a document means failure.
  const [opened, setOpened] = useState<{ content: string; document: PDFDocumentProxy | null } | null>(null)
  // Made once and kept in state, since the drawing effect depends on it: a new function at each
  // render would draw the page again each time.
  const [fail] = useState(() => () => setOpened({ content: '', document: null }))
  useEffect(() => {
    let isOver = false
    const end = (document: PDFDocumentProxy | null) => {
      // A document that arrives after the cleanup belongs to old content and must not replace the
      // new one.
      if (!isOver) setOpened({ content, document })
    }
    const pdf = openPdf(bytesOf({ content, encoded }), () => end(null))
    pdf.ready.then(end, () => end(null))
    return () => {
      isOver = true
      // Drops the document together with closing it, so that nothing goes on drawing from a closed
      // one.
      setOpened(null)
      pdf.close()
    }
  }, [content, encoded])
  return { document: opened?.document ?? null, hasFailed: opened !== null && !opened.document, fail }
}
