import { memo, type ReactNode, useMemo } from 'react'
import { useStreamReveal } from '#renderer/content/reveal/useStreamReveal.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { drawBlocks } from './MarkdownNodeView.tsx'
import markdownStyles from './markdown.module.css'
import { renderTyped } from './render.ts'
import { createMessageRenderer } from './stream/messageRenderer.ts'

export interface MarkdownViewProps {
  text: string
  /** The text is still arriving. */
  streaming?: boolean
  /** A person has written it: what follows an at sign is marked, and HTML, backslashes and `[a]: b` stay as typed. */
  mentions?: boolean
  /** The turn whose pictures, sounds and films the text may show. */
  mediaTurnId?: string
  /** The turn whose sounds and films a mention may play. */
  mentionsTurnId?: string
  /** Without: the size of the body. */
  size?: 'reading' | 'prose'
}

/** Markdown, wherever it is shown. The frames of a text that is being revealed draw this, and nothing around it. */
export const MarkdownView = memo(function MarkdownView(props: MarkdownViewProps): ReactNode {
  const { streaming = false, mentions = false, mediaTurnId, mentionsTurnId, size } = props
  const locale = useLocale()
  const { text, monotonic } = useStreamReveal(props.text, streaming)
  const render = useMemo(() => createMessageRenderer(locale), [locale])
  const prose = useMemo(
    () => ({ className: markdownStyles.prose, 'data-size': size, 'data-mentions': mentions ? '' : undefined }),
    [size, mentions],
  )

  // One list for all blocks: one that is finished keeps its elements, and with them the selection and the reader's place.
  const blocks = useMemo(() => {
    const { stable, tail } = mentions
      ? { stable: renderTyped(text, locale), tail: [] }
      : render(text, streaming, monotonic)
    // Files are looked up once the text is whole.
    const flags = {
      streaming,
      mentions,
      showsHtml: mentions,
      mentionsTurnId,
      mediaTurnId: streaming ? undefined : mediaTurnId,
    }
    return drawBlocks([...stable, ...tail], flags, stable.length, prose)
  }, [render, text, locale, streaming, monotonic, mentions, mentionsTurnId, mediaTurnId, prose])

  return (
    <div {...prose} dir="auto" data-growing={streaming ? '' : undefined}>
      {blocks}
    </div>
  )
})
