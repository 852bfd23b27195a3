/** Who wrote the line on which the pointer rests, in a few words. */
import { type ReactNode, useMemo } from 'react'
import { useVuzezStatus } from '#renderer/foundation/state/contexts.ts'
import { formatDayTime } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { AskedLine, Question } from './asked.ts'
import styles from './provenance.module.css'
import { useProvenance } from './useProvenance.ts'

export function LineOriginCard({ path, line, text }: AskedLine): ReactNode {
  // A new record counts as a new question, so the same object is kept across renders until the
  // path, the line or its text changes.
  const question = useMemo<Question>(() => ({ kind: 'line', path, line, text }), [path, line, text])
  const answer = useProvenance(question)
  const name = useVuzezStatus(({ name }) => name)
  // Stays undefined in two cases that the next line tells apart: no answer has come yet, or one
  // has come without an origin.
  const call = answer?.kind === 'line' ? answer.origin?.call : undefined
  if (!call) return translate(answer ? 'provenance.none' : 'provenance.looking')
  // Only the first line of the prompt fits here. Without a prompt the empty list leaves asked
  // undefined, and its paragraph is left out.
  const [asked] = call.prompt?.split('\n') ?? []
  return (
    <div className={styles.brief}>
      <strong>{translate('provenance.wrote', { name })}</strong>
      <time dateTime={call.at}>{formatDayTime(call.at)}</time>
      {asked && (
        <p className="cut" dir="auto">
          {asked}
        </p>
      )}
      <p className="cut">{call.monospace ? <code>{call.label}</code> : call.label}</p>
    </div>
  )
}
