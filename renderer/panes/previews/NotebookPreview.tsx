/*
 * Renders a notebook that has already been parsed: a message if it was refused or has no cells,
 * else one section for each cell with its source and then its outputs. Pictures among the outputs
 * go through `ImagePreview`, which makes its own checks.
 */
import type { ReactNode } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { ImagePreview } from './ImagePreview.tsx'
import type { NotebookOutput, ParsedNotebook } from './notebook.ts'
import styles from './previews.module.css'

interface NotebookPreviewProps {
  notebook: ParsedNotebook
  /**
   * Called for markdown cells only; raw and code cells are shown as plain text, left to right.
   */
  renderMarkdown(text: string): ReactNode
}

export function NotebookPreview({ notebook, renderMarkdown }: NotebookPreviewProps): ReactNode {
  useLocale()
  // The two refusals must be dealt with first: `cells` exists only on a notebook that is ready.
  if (notebook.kind === 'too-large') return <p role="status">{translate('editor.notebook_too_large')}</p>
  if (notebook.kind === 'invalid') return <p role="status">{translate('editor.notebook_invalid')}</p>
  if (notebook.cells.length === 0) return <p role="status">{translate('editor.notebook_empty')}</p>
  return (
    <section aria-label={translate('editor.notebook')} className={styles.notebook}>
      {notebook.cells.map(({ kind, source, outputs }, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: cells are known by their place
        <section key={at} aria-label={translate('editor.notebook_cell', { number: at + 1 })} data-cell={kind}>
          {kind === 'markdown' ? renderMarkdown(source) : <pre dir="ltr">{source}</pre>}
          {outputs.map((output, place) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: as above
            <Output key={place} output={output} cell={at + 1} />
          ))}
        </section>
      ))}
    </section>
  )
}

function Output({ output, cell }: { output: NotebookOutput; cell: number }) {
  if (output.kind === 'unavailable') return <p>{translate('editor.notebook_output_unavailable')}</p>
  if (output.kind === 'text') {
    return (
      <pre dir="ltr" data-output="">
        {output.text}
      </pre>
    )
  }
  // Only pictures are left here. The description carries the number of the cell, counted from 1,
  // so two pictures in cell 3 are described alike.
  const { dataBase64, mime } = output.image
  return <ImagePreview data={dataBase64} mime={mime} alt={translate('editor.notebook_image', { number: cell })} />
}
