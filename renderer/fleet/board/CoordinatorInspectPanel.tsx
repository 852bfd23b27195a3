/** A look into a conversation that works here: what it needs, what was said last, and what it has changed. */
import { type ReactNode, useEffect, useState } from 'react'
import type { EngineItem } from '#core/engine/conversation.ts'
import { redactCredentials } from '#core/secrets/credentials.ts'
import { PeerMessageFrame } from '#renderer/content/peer/PeerMessageFrame.tsx'
import { type EngineHost, look } from '#renderer/foundation/failure/ask.ts'
import type { WorkerRow } from '#renderer/foundation/state/workers/rows.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { start } from '#renderer/foundation/thread/clip.ts'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import styles from './inspect.module.css'

/**
 * Cuts the trimmed diff in useInspected, after the request has already set its own limit of
 * 12,000.
 */
const longestDiff = 8000
/**
 * Counted after other kinds of items and blank texts are gone: of ten messages with two blank ones
 * at the end, the last four of the other eight are shown, the oldest of them first.
 */
const shownMessages = 4
const longestMessage = 600

/** The last that was said, by anybody. */
export const transcriptTail = (items: readonly EngineItem[]) =>
  items
    .filter(({ kind }) => kind === 'user_message' || kind === 'agent_message')
    .map(({ id, kind, detail, summary }) => ({
      id,
      role: kind,
      text: start((detail ?? summary).trim(), longestMessage),
    }))
    .filter(({ text }) => text !== '')
    .slice(-shownMessages)

/**
 * The two words stand for the states without content, so the panel has to rule both out before it
 * reads messages or diff. An empty diff is an empty text here, not a state of its own.
 */
type Inspected = { messages: ReturnType<typeof transcriptTail>; diff: string } | 'loading' | 'error'

interface CoordinatorInspectPanelProps {
  api: EngineHost
  row: Pick<WorkerRow, 'id' | 'title' | 'needs' | 'agent'>
  /** For the button that opens it. */
  panelId: string
  /**
   * The number itself means nothing; a different one makes the panel ask again.
   */
  refreshSeq: number
}

/**
 * What the worker needs comes with the row, so it is shown at once, while the requests are still
 * running and also when they fail. Messages and diff pass through redactCredentials when they are
 * drawn; the state holds them as they came, only shortened.
 */
export function CoordinatorInspectPanel({ api, row, panelId, refreshSeq }: CoordinatorInspectPanelProps): ReactNode {
  useLocale()
  const inspected = useInspected(api, row.id, refreshSeq)
  return (
    <div id={panelId} className={styles.inspect} data-coordinator-inspect-panel={row.id}>
      {row.needs && (
        <PeerMessageFrame
          compact
          sender={row.title}
          role={row.agent.kind === 'acp' ? row.agent.name : null}
          body={row.needs}
        />
      )}
      {inspected === 'loading' ? (
        <div role="status" aria-busy aria-label={translate('work.coordinator.loading')}>
          <Skeleton shape="text" lines={2} />
        </div>
      ) : inspected === 'error' ? (
        <p role="status">{translate('work.coordinator.unavailable')}</p>
      ) : (
        <>
          <h4>{translate('work.coordinator.transcript')}</h4>
          {inspected.messages.length > 0 ? (
            <dl data-coordinator-inspect-transcript={row.id}>
              {inspected.messages.map(({ id, role, text }) => (
                <div key={id}>
                  <dt>{role}</dt>
                  <dd dir="auto">{redactCredentials(text)}</dd>
                </div>
              ))}
            </dl>
          ) : (
            <p>{translate('work.coordinator.transcript_empty')}</p>
          )}
          <h4>{translate('work.coordinator.diff')}</h4>
          {inspected.diff ? (
            // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls by key as well
            <pre tabIndex={0} data-coordinator-inspect-diff={row.id}>
              {redactCredentials(inspected.diff)}
            </pre>
          ) : (
            <p>{translate('work.coordinator.diff_empty')}</p>
          )}
        </>
      )}
    </div>
  )
}

/** What was there stays until the next answer. */
function useInspected(api: EngineHost, id: string, refreshSeq: number): Inspected {
  // Nothing sets this back to 'loading', so the skeleton shows only before the first answer and a
  // refresh doesn't make the panel flicker.
  const [inspected, setInspected] = useState<Inspected>('loading')
  // biome-ignore lint/correctness/useExhaustiveDependencies: another number is the reason to look again
  useEffect(() => {
    // Each run of the effect has a flag of its own. Without it a slow answer to an earlier number
    // could overwrite a later one.
    let isOver = false
    // Asked for before the thread is awaited, so both requests run side by side and the state is
    // set once, with both answers.
    const diff = look(api, 'GET /v1/workspace/diff', { query: { limit: 12_000, thread_id: id } })
    void Promise.all([look(api, 'GET /v1/threads/{id}', { params: { id } }), diff]).then(([thread, changes]) => {
      if (isOver) return
      const text = start(changes?.diff?.trim() ?? '', longestDiff)
      // The thread alone decides between content and 'error'. Without a diff in the answer the
      // text is '', and the messages are still shown.
      setInspected(thread ? { messages: transcriptTail(thread.items), diff: text } : 'error')
    })
    // The requests aren't cancelled, their answers are merely dropped. This runs before the next
    // look and when the panel closes.
    return () => {
      isOver = true
    }
  }, [api, id, refreshSeq])
  return inspected
}
