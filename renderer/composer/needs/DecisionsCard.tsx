/** The decisions that replies leave to the person. */
import type { ReactNode } from 'react'
import { LinkMenu } from '#renderer/content/links/LinkMenu.tsx'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import type { TranscriptEntry } from '#renderer/foundation/thread/types.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { focusNeighbourOf } from '#renderer/kit/layout/pieces/focusNeighbour.ts'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import { extractDecisions } from '#renderer/transcript/cardRecords/decisions.ts'
import { markDecisionAddressed, useAddressed } from './decisionsInbox.ts'
import styles from './decisions.module.css'

/**
 * Joins the transcript with the ids already settled in this scope, and keeps the groups that still
 * have an open bullet. The drawer's rows write to the same store for a scope, so a decision dealt
 * with there changes this card too, and the other way round.
 */
export function DecisionsCard({
  transcript,
  scope,
}: {
  transcript: readonly TranscriptEntry[]
  scope: string
}): ReactNode {
  useLocale()
  // Read through the store's hook, so a click on the button below draws the card again without any
  // state here.
  const addressed = useAddressed(scope)
  // What was settled long ago would push away what is asked now.
  const open = extractDecisions(transcript, addressed).filter(({ allAddressed }) => !allAddressed)
  // A group stays whole until its last bullet is settled. Of two bullets with one marked, both are
  // listed and the first is struck through; marking the second removes the group, and with no
  // group left the card goes.
  if (open.length === 0) return null
  const heading = translate('vuzez.decisions.heading')

  // The bullets of all open groups become one flat list keyed by bullet id. A url turns into a
  // link only if it starts with http: or https:, and is shown without that prefix.
  return (
    <section className={`card ${styles.decisions}`} aria-label={heading} data-vuzez-decisions="">
      <header>
        <h3>{heading}</h3>
        <StatusLine state="needs-you" word={translate('state.needs_you')} />
      </header>
      <ul className="scroll">
        {open
          .flatMap(({ bullets }) => bullets)
          .map(({ id, title, recommendation, url, addressed }) => (
            <li key={id} data-decision-bullet={id} data-addressed={addressed || undefined}>
              <StatusLine
                state={addressed ? 'ready' : 'needs-you'}
                word={translate(addressed ? 'vuzez.inbox.addressed' : 'state.needs_you')}
                markOnly
              />
              <p dir="auto">
                {addressed ? <s>{title}</s> : <strong>{title}</strong>} {recommendation}{' '}
                {url && /^https?:/i.test(url) && <LinkMenu href={url}>{url.replace(/^https?:\/\//i, '')}</LinkMenu>}
              </p>
              {!addressed && (
                <Button
                  variant="ghost"
                  data-size="compact"
                  data-decision-mark-addressed={id}
                  onClick={({ currentTarget }) => {
                    // Must come before the marking: that takes this button away, and perhaps the
                    // whole card, and focus has to move while the button is still in the page.
                    focusNeighbourOf(currentTarget)
                    markDecisionAddressed(scope, id)
                  }}
                >
                  {translate('vuzez.inbox.mark_addressed')}
                </Button>
              )}
            </li>
          ))}
      </ul>
    </section>
  )
}
