/*
 * Watches the document's selection and floats a quote button over text selected in a reply. The
 * outer component decides whether the person can write at all; the inner one measures the
 * selection, hides the offer when its place or purpose is lost, and puts the quote into the
 * composer when pressed.
 */
import { type ReactNode, type RefObject, useEffect, useState } from 'react'
import { selectedText } from '#renderer/content/plainText/selected.ts'
import { useComposer } from '#renderer/foundation/kept/composer.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { QuoteIcon } from '#renderer/kit/icons/icons.ts'
import { quoteForComposer } from '#renderer/shell/pieces/quotes.ts'
import styles from './find.module.css'
import { quotePlace, replySelectionQuote } from './quote.ts'

interface SelectionQuoteProps {
  root: RefObject<HTMLElement | null>
  scroller: RefObject<HTMLElement | null>
}

/** A button over what is selected in a reply: it goes into the message that the person writes. */
export function SelectionQuote(props: SelectionQuoteProps): ReactNode {
  // The person's own entry among the people goes before the role in meta. Any role but viewer may
  // write, an unknown one too.
  const mayWrite = useConversationPart(
    ({ state, meta }) => (state.people.get(state.me ?? '')?.role ?? meta.role) !== 'viewer',
  )
  return useComposer() && mayWrite !== false ? <QuoteButton {...props} /> : null
}

function QuoteButton({ root, scroller }: SelectionQuoteProps) {
  const composer = useComposer()
  // Measured against root's box; null while nothing is offered.
  const [offer, setOffer] = useState<{ left: number; top: number } | null>(null)

  useEffect(() => {
    const ending = new AbortController()
    const { signal } = ending
    const hide = () => setOffer(null)
    // No usable selection gives a null box, which also withdraws an earlier offer.
    function look() {
      const box = replySelectionQuote(document.getSelection(), scroller.current)
      setOffer(box && quotePlace(box, root.current!.getBoundingClientRect()))
    }
    for (const name of ['selectionchange', 'mouseup'] as const) document.addEventListener(name, look, { signal })
    // Escape leaves the selection in place, so looking again on its keyup would bring back the
    // button that its keydown has just hidden.
    document.addEventListener('keyup', ({ key }) => key !== 'Escape' && look(), { signal })
    document.addEventListener('keydown', ({ key }) => key === 'Escape' && hide(), { signal })
    // A press on the button itself must not hide it, or it would be gone before the click.
    const onPress = ({ target }: Event) =>
      !(target instanceof Element && target.closest('[data-selection-quote]')) && hide()
    document.addEventListener('pointerdown', onPress, { signal })
    addEventListener('blur', hide, { signal })
    // The place was measured once and does not move with the text.
    scroller.current?.addEventListener('scroll', hide, { signal, passive: true })
    // One abort removes all the listeners above.
    return () => ending.abort()
  }, [root, scroller])

  if (!offer) return null
  function quote() {
    // Read at the click, so it must happen before removeAllRanges empties it.
    const selection = document.getSelection()!
    composer?.insert(quoteForComposer(selectedText(selection)))
    composer?.focus()
    selection.removeAllRanges()
    setOffer(null)
  }
  return (
    <div className={`glass ${styles.quote}`} style={{ left: offer.left, top: offer.top }} data-selection-quote="">
      <button
        type="button"
        data-selection-quote-button=""
        // The selection stays.
        onMouseDown={(event) => event.preventDefault()}
        onClick={quote}
      >
        <QuoteIcon size={14} />
        {translate('transcript.quote_in_composer')}
      </button>
    </div>
  )
}
