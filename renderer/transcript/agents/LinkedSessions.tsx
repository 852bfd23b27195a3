/** Sessions that others have started, below those. */
import type { ReactNode } from 'react'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { CloudIcon, MonitorIcon } from '#renderer/kit/icons/icons.ts'
import { CollapsibleSection } from '#renderer/kit/layout/disclosure/Sections.tsx'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { AgentRow } from './AgentRow.tsx'
import styles from './rows.module.css'
import sections from './tasks.module.css'
import type { SessionSummary } from './sessions.ts'

/**
 * The order of these lines is also the order of the lists: needs-you has index 0, asleep has 5.
 * Moving a line moves the sessions. The satisfies clause makes the compiler ask for a word for
 * each state.
 */
const words = {
  'needs-you': 'state.needs_you',
  blocked: 'state.blocked',
  ready: 'state.ready',
  running: 'state.running',
  resting: 'state.resting',
  asleep: 'state.asleep',
} as const satisfies Record<SessionSummary['state'], TextKey>
/** The most urgent first. */
const order = Object.keys(words)

interface OpenProps {
  onOpen?: ((id: string) => void) | undefined
}

interface SessionSummaryRowProps extends OpenProps {
  session: SessionSummary
}

/**
 * The agent's own word goes before the general one for the state. While the agent is stopping, the
 * word is shown even where the mark would otherwise stand alone. Without onOpen the row has no
 * button.
 */
export function SessionSummaryRow({ session, onOpen }: SessionSummaryRowProps): ReactNode {
  const { id, title, state, agent, detail, cloud } = session
  const Icon = cloud ? CloudIcon : MonitorIcon
  return (
    <AgentRow
      icon={<Icon size={16} />}
      title={title}
      state={state}
      word={agent?.word ?? translate(words[state])}
      saysWord={agent?.state === 'stopping'}
      detail={detail}
      onOpen={onOpen && (() => onOpen(id))}
      data-session={id}
    />
  )
}

interface LinkedSessionListProps extends OpenProps {
  sessions: readonly SessionSummary[]
  label?: string
}

/**
 * Calls itself for what a session has started, so each level is sorted by itself and children stay
 * below their parent. Running, blocked, ready becomes blocked, ready, running; equal states keep
 * their order. toSorted works on a copy, as the given array is readonly. The nested lists get a
 * label that names the parent.
 */
export const LinkedSessionList = ({ sessions, label, onOpen }: LinkedSessionListProps): ReactNode => (
  <ul aria-label={label} className={label === undefined ? undefined : styles.started}>
    {sessions
      .toSorted((a, b) => order.indexOf(a.state) - order.indexOf(b.state))
      .map((session) => (
        <li key={session.id}>
          <SessionSummaryRow {...{ session, onOpen }} />
          {session.started?.length ? (
            <LinkedSessionList
              sessions={session.started}
              label={translate('agent.started_by', { name: session.title })}
              onOpen={onOpen}
            />
          ) : null}
        </li>
      ))}
  </ul>
)

/**
 * Flattens a session and its descendants, parent first: one that started two others gives 3. The
 * sessions must form a tree, as a loop would recurse without end.
 */
const withStarted = (session: SessionSummary): SessionSummary[] => [
  session,
  ...(session.started ?? []).flatMap(withStarted),
]

export function LinkedSessions({ sessions, onOpen }: { sessions: readonly SessionSummary[] } & OpenProps): ReactNode {
  useLocale()
  // For counting alone: the list below gets the top sessions and draws the nested ones itself.
  const all = sessions.flatMap(withStarted)
  if (all.length === 0) return null
  const running = all.filter(({ state }) => state === 'running').length
  return (
    <CollapsibleSection
      flush
      className={sections.section}
      defaultOpen
      title={translate('sessions.linked')}
      count={all.length}
      aside={running > 0 && translatePlural('sessions.running', running)}
    >
      <LinkedSessionList {...{ sessions, onOpen }} />
    </CollapsibleSection>
  )
}
