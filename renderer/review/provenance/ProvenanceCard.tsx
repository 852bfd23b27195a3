/** Who wrote a line, or which conversations have changed a file. */
import { type ReactNode, useEffect, useId, useRef } from 'react'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { CloseIcon } from '#renderer/kit/icons/icons.ts'
import type { Answer } from './answer.ts'
import { closeProvenance, type Question } from './asked.ts'
import { LaterTouchesList, LineOriginView } from './LineOriginView.tsx'
import styles from './provenance.module.css'
import { useProvenance } from './useProvenance.ts'

/**
 * About half a second on a screen that draws 60 frames a second.
 */
const framesForMenu = 30

/** A menu that was asked from gives the focus back when it goes. Only then it can be taken. */
function useFocusAfterMenu(question: Question) {
  const card = useRef<HTMLElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: each question takes it again
  useEffect(() => {
    // Counts only the frames in which a menu was still found, since the check for the menu comes
    // first. With none open, the first look focuses the card at once; after 30 such frames it does
    // so even if a menu remains.
    let frames = 0
    let frame = requestAnimationFrame(function look() {
      if (document.querySelector('[role="menu"]') && frames++ < framesForMenu) frame = requestAnimationFrame(look)
      else card.current?.focus({ preventScroll: true })
    })
    // The variable holds the latest request, as each look replaces it, so a new question or an
    // unmount stops the waiting wherever it stands.
    return () => cancelAnimationFrame(frame)
  }, [question])
  return card
}

export function ProvenanceCard({ question }: { question: Question }): ReactNode {
  useLocale()
  const heading = useId()
  // The section has a tabIndex of -1, so that this hook can focus it although the Tab key passes
  // it by. Key presses then reach its handler without a click.
  const card = useFocusAfterMenu(question)
  const answer = useProvenance(question)
  const isLine = question.kind === 'line'
  return (
    <section
      ref={card}
      tabIndex={-1}
      aria-labelledby={heading}
      data-provenance={question.kind}
      className={`glass ${styles.card}`}
      onKeyDown={(event) => {
        // Other keys pass on. Escape is stopped here, so that what lies around the card doesn't
        // act on it as well, and closing without an argument gives the focus back.
        if (event.key !== 'Escape') return
        event.preventDefault()
        event.stopPropagation()
        closeProvenance()
      }}
    >
      <header>
        <h3 id={heading}>{translate(isLine ? 'provenance.who_wrote' : 'provenance.file_history')}</h3>
        <IconButton
          data-size="compact"
          label={translate('action.close')}
          icon={<CloseIcon size={14} />}
          onClick={() => closeProvenance()}
        />
        <p className="cut">{isLine ? translate('provenance.line', { n: question.line }) : question.path}</p>
      </header>
      <div role="status" data-provenance-state={stateOf(answer)} className={`scroll ${styles.answer}`}>
        {answer ? <Found answer={answer} /> : <p>{translate('provenance.looking')}</p>}
      </div>
    </section>
  )
}

/**
 * A file's answer counts as history even when its list of conversations is empty; only a line
 * without an origin gives none.
 */
function stateOf(answer: Answer | null) {
  if (!answer) return 'loading'
  if (answer.kind === 'file') return 'history'
  return answer.origin ? 'found' : 'none'
}

function Found({ answer }: { answer: Answer }) {
  if (answer.kind === 'line') return <LineOriginView origin={answer.origin} />
  const { threads } = answer
  // Needs its own sentence, since the list renders nothing at all when it has no touches.
  if (threads.length === 0) return <p>{translate('provenance.file_none')}</p>
  return <LaterTouchesList touches={threads} label={translatePlural('provenance.file_count', threads.length)} />
}
