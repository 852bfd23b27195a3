/** What a conversation shows of the work in and around it. */
import { type ReactNode, useState } from 'react'
import { TaskStrip } from '#renderer/composer/status/TaskStrip.tsx'
import { formatDuration } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Surface } from '#renderer/kit/styled/Surface.tsx'
import { StatusLineButton } from '#renderer/kit/styled/status/StatusLine.tsx'
import { NextStep } from '#renderer/panes/overview/plan/NextStep.tsx'
import { useLiveClock } from '#renderer/foundation/page/useLiveClock.ts'
import { ConnectorResultCard } from '#renderer/transcript/tools/slots.ts'
import styles from './gallery.module.css'
import { PinnedTaskCard } from './PinnedTaskCard.tsx'
import { Block, Row } from './pieces.tsx'
import {
  connectorCards,
  finishedWord,
  nextStep,
  runningWord,
  sessions,
  suggestion,
  tasks,
  WORKED_MS,
} from './sessionSamples.ts'
import { LinkedSessions, SessionSummaryRow } from '#renderer/transcript/agents/LinkedSessions.tsx'
import { SuggestedTaskCard, SuggestedTasks } from '#renderer/transcript/agents/SuggestedTasks.tsx'
import { useSampleStart } from './useSampleStart.ts'

const { running, needsYou, ready, blocked, resting } = sessions

/**
 * Both sides are in milliseconds, as since comes from Date.now(). It calls a hook, so it has to
 * run at each render of its component, never behind a condition.
 */
const useElapsed = (since: number) => formatDuration(useLiveClock(true) - since)

/**
 * A component of its own so that the clock's redraws stay in here and don't reach the other
 * blocks.
 */
function LiveSuggestions({ since }: { since: number }) {
  // Holds both lists that SuggestedTasks is given. Starting a suggestion makes it appear as a
  // session, which Gallery.test.tsx relies on.
  const lists = useSampleStart()
  const elapsed = useElapsed(since)
  return (
    <>
      <SuggestedTasks {...lists} />
      <Row>
        <StatusLineButton state="running" word={runningWord} detail={elapsed} open={false} />
      </Row>
    </>
  )
}

function LiveLinkedSessions({ since }: { since: number }) {
  const detail = translate('common.pair', { a: runningWord, b: useElapsed(since) })
  // The running sample is used three times. The two outer copies get ids of their own, because
  // otherwise sessions in the same tree would share one. The inner copy keeps its id and differs
  // only in its detail, which counts up. The samples themselves aren't changed, as each spread
  // makes a new object.
  const linked = [
    { ...running, id: 'release', title: 'Prepare the release', started: [needsYou, { ...running, detail }] },
    { ...running, id: 'guide', title: 'Write the guide', started: [ready] },
    resting,
  ]
  return (
    <Surface surface="glass" className={styles.inset}>
      <LinkedSessions sessions={linked} />
    </Surface>
  )
}

function EndedLines() {
  // A fixed span instead of the clock: these lines are about work that has stopped, so their time
  // stands still.
  const time = formatDuration(WORKED_MS)
  // The state and what is needed are translated one by one, then put into a sentence whose order
  // the language decides.
  const need = translate('state.with', {
    state: translate('state.needs_you'),
    what: translate('needs.approve_command'),
  })
  return (
    <>
      <Row>
        <StatusLineButton state="needs-you" word={need} detail={time} open={false} />
      </Row>
      <Row>
        <StatusLineButton
          state="resting"
          word={finishedWord}
          detail={translate('statusline.worked', { time })}
          open={false}
        />
      </Row>
    </>
  )
}

export function SessionBlocks(): ReactNode {
  // The start is worked out once, at mount, and shared by both live blocks. They open at WORKED_MS
  // and count on from there: five seconds later they stand at WORKED_MS plus 5000. Worked out at
  // each render, the start would move along with the clock.
  const [since] = useState(() => Date.now() - WORKED_MS)
  // The same samples return in several blocks, so that one session or task list can be compared in
  // different dress: the tasks as a pinned card and as a strip, the suggestion open, starting,
  // collapsed and in a closed list. The second NextStep gets the recap alone, to show it without
  // its question.
  return (
    <Surface surface="sheet" className={styles.sessions}>
      <Block name="SuggestedTasks" caption="SuggestedTasks · open, one started, ActivityLine">
        <LiveSuggestions since={since} />
      </Block>
      <Block name="SuggestedTaskCard" caption="SuggestedTaskCard · starting, collapsed · SuggestedTasks closed">
        <SuggestedTaskCard suggestion={suggestion} status="starting" />
        <SuggestedTaskCard suggestion={suggestion} status="collapsed" />
        <SuggestedTasks suggestions={[suggestion]} started={[running]} defaultOpen={false} />
      </Block>
      <Block name="AgentRow" caption="AgentRow · started sessions">
        <ul>
          {[needsYou, ready, blocked, resting].map((session) => (
            <li key={session.id}>
              <SessionSummaryRow session={session} />
            </li>
          ))}
        </ul>
      </Block>
      <Block name="ActivityLine" caption="ActivityLine · needs you, finished">
        <EndedLines />
      </Block>
      <Block name="TaskList" caption="TaskList · pinned under the latest message">
        <PinnedTaskCard items={tasks} />
        <TaskStrip items={tasks} defaultOpen />
      </Block>
      <Block name="NextStep" caption="NextStep · with a question, recap only">
        <NextStep {...nextStep} />
        <NextStep recap={nextStep.recap} />
      </Block>
      <Block
        name="ConnectorCards"
        caption="Connector cards · a record and a list, shaped from raw connector JSON"
        needs={ConnectorResultCard}
      >
        {connectorCards.map(({ id, card }) => (
          <ConnectorResultCard key={id} card={card} />
        ))}
      </Block>
      <Block name="LinkedSessions" caption="LinkedSessions · Overview panel">
        <LiveLinkedSessions since={since} />
      </Block>
    </Surface>
  )
}
