/*
 * Draws the text of a question, as details or as a plan, in a section that folds with the form. Up
 * to 40,000 characters go through Markdown; longer text becomes one plain paragraph, with
 * credentials redacted here.
 */
import { type ReactNode, useState } from 'react'
import { redactCredentials } from '#core/secrets/credentials.ts'
import { MarkdownView } from '#renderer/content/markdown/MarkdownView.tsx'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { CollapsibleSection } from '#renderer/kit/layout/disclosure/Sections.tsx'
import styles from './questions.module.css'

/** Anything longer would take too long to read as Markdown. */
const LONGEST_MARKDOWN = 40_000

interface QuestionDetailProps {
  text: string
  isPlan: boolean
  formOpen: boolean
}

/** What the person needs to know to answer: open while they do, folded afterwards. */
export function QuestionDetail({ text, isPlan, formOpen }: QuestionDetailProps): ReactNode {
  // The formOpen last seen is kept beside the fold, so the next line can spot a change and reset
  // the fold during render, before the old state is painted. Between changes, what the person
  // opens or folds by hand stands.
  const [shown, setShown] = useState({ formOpen, open: formOpen })
  if (shown.formOpen !== formOpen) setShown({ formOpen, open: formOpen })
  const title = translate(isPlan ? 'question.plan' : 'question.details')
  return (
    <CollapsibleSection
      title={title}
      headingLevel={4}
      flush
      open={shown.open}
      onOpenChange={(open) => setShown({ formOpen, open })}
    >
      <section
        ref={reachWhileScrollable}
        aria-label={title}
        className={joinClasses('scroll', styles.detail)}
        data-detail=""
      >
        <div>
          {text.length > LONGEST_MARKDOWN ? (
            <p className={styles.plain}>{redactCredentials(text)}</p>
          ) : (
            <MarkdownView text={text} />
          )}
        </div>
      </section>
    </CollapsibleSection>
  )
}

/** Tab stops here only when there is something to scroll. */
function reachWhileScrollable(region: HTMLElement) {
  const observer = new ResizeObserver(() => {
    if (region.scrollHeight > region.clientHeight) region.tabIndex = 0
    else region.removeAttribute('tabindex')
  })
  // The region's own box can keep its size while the text in it grows, so its children are watched
  // too. Observing also calls back once at the start, which sets the first tabindex.
  for (const element of [region, ...region.children]) observer.observe(element)
  return () => observer.disconnect()
}
