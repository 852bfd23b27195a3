/*
 * Lays out the origin of a line: the call that wrote it, the conversation and the prompt behind
 * it, and the conversations that touched it afterwards. Titles are looked up in the app's list of
 * conversations at render, since calls carry only thread ids. Each button closes the provenance
 * card first and then leads to a conversation. The list of touches is exported because the history
 * of a file shows its conversations in the same way.
 */
import { type ReactNode, useId } from 'react'
import { useApp, useVuzezStatus } from '#renderer/foundation/state/contexts.ts'
import { formatDayTime } from '#renderer/foundation/texts/formats.ts'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { PencilIcon, TerminalIcon } from '#renderer/kit/icons/icons.ts'
import { seekMessage } from '#renderer/transcript/list/soughtMessage.ts'
import { VuzezRestMark } from '#renderer/transcript/marks/marks.tsx'
import { closeProvenance } from './asked.ts'
import type { ProvenanceCall } from './calls.ts'
import styles from './provenance.module.css'
import type { LineOrigin, LaterTouch } from './trace.ts'

/**
 * Null when the conversation isn't in the list or has no title, so callers bring their own
 * fallback.
 */
const useTitle = (thread: string) =>
  useApp(({ conversations }) => conversations.find(({ id }) => id === thread)?.title ?? null)

export function LineOriginView({ origin }: { origin: LineOrigin | null }): ReactNode {
  return origin ? <Origin {...origin} /> : <p>{translate('provenance.none')}</p>
}

function Origin({ call, later }: LineOrigin) {
  const { thread, turn, at, prompt, label, monospace, isWrite, model } = call
  const name = useVuzezStatus(({ name }) => name)
  // When the title is unknown the prompt takes its place. It then equals prompt, which drops the
  // "in" paragraph below, so the same words don't appear twice.
  const title = useTitle(thread) ?? prompt ?? translate('provenance.a_conversation')
  const Tool = isWrite ? PencilIcon : TerminalIcon
  return (
    <div data-provenance-turn={turn} data-provenance-call={call.call} className={styles.origin}>
      <p className={styles.author}>
        <VuzezRestMark size={18} />
        <strong>{translate('provenance.wrote', { name })}</strong>
        <time dateTime={at}>{formatDayTime(at)}</time>
      </p>
      {title !== prompt && (
        <p data-provenance-where="" dir="auto">
          {translate('provenance.in', { title })}
        </p>
      )}
      {prompt && (
        <figure data-provenance-prompt="">
          <figcaption>{translate('provenance.you_asked')}</figcaption>
          <blockquote dir="auto">{prompt}</blockquote>
        </figure>
      )}
      <p data-provenance-tool="" className={styles.tool}>
        <Tool size={14} />
        <span className="cut">{monospace ? <code>{label}</code> : label}</span>
      </p>
      {model && <p data-provenance-model="">{model}</p>}
      <OpenButton call={call} />
      <LaterTouchesList touches={later} label={translate('provenance.later')} />
    </div>
  )
}

function OpenButton({ call: { thread, message } }: { call: ProvenanceCall }) {
  const open = useApp(({ open }) => open)
  const activeId = useApp(({ activeId }) => activeId)
  return (
    <Button
      data-provenance-open=""
      onClick={() => {
        // Passing true drops the remembered element without focusing it. Otherwise the focus would
        // jump back to where the question was asked while the conversation is being opened.
        closeProvenance(true)
        // In the conversation already in view there is nothing to open, and only the message is
        // sought.
        if (activeId !== thread) open(thread)
        // The message is null when the turn holds no message of the user. The button then just
        // leads to the conversation.
        if (message) seekMessage(thread, message)
      }}
    >
      {translate('provenance.open')}
    </Button>
  )
}

/**
 * The thread id is the key of each row, so touches must hold a conversation no more than once.
 */
export function LaterTouchesList({ touches, label }: { touches: readonly LaterTouch[]; label: string }): ReactNode {
  // Must stay above the early return, as hooks have to run in the same order whether or not there
  // are touches.
  const heading = useId()
  if (touches.length === 0) return null
  return (
    <section aria-labelledby={heading} className={styles.threads}>
      <h4 id={heading}>{label}</h4>
      <ul>
        {touches.map((touch) => (
          <li key={touch.thread}>
            <ThreadButton {...touch} />
          </li>
        ))}
      </ul>
    </section>
  )
}

/**
 * The number of calls picks the plural form, so one call reads "1 change", followed by the time of
 * the touch.
 */
function ThreadButton({ thread, at, calls }: LaterTouch) {
  const open = useApp(({ open }) => open)
  const title = useTitle(thread) ?? translate('provenance.a_conversation')
  return (
    <button
      type="button"
      data-ring="inside"
      data-provenance-thread={thread}
      onClick={() => {
        // Here too the focus isn't given back, because the opened conversation is where the person
        // goes next.
        closeProvenance(true)
        open(thread)
      }}
    >
      <span className="cut" dir="auto">
        {title}
      </span>
      <small>
        {translate('common.pair', { a: translatePlural('provenance.changes', calls), b: formatDayTime(at) })}
      </small>
    </button>
  )
}
