/** One line above the composer: how things stand at its start, measures at its end. Its room is kept when it is empty. */
import { type ReactNode, useEffect, useReducer, useState } from 'react'
import { type Facts, useConversationFacts } from '#renderer/composer/view/facts.ts'
import { isFilled } from '#renderer/foundation/slots.ts'
import { useOpenPane } from '#renderer/foundation/state/contexts.ts'
import type { ConversationHandle } from '#renderer/foundation/state/useConversation.ts'
import { formatDuration, formatNumber, formatUsd } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { parseTime } from '#renderer/foundation/thread/agentView.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { useShortcutLabel } from '#renderer/shell/actions/shortcuts/bindings.ts'
import { RightPanelSlot } from '#renderer/shell/slots.ts'
import { handsFocusOn } from '#renderer/shell/stores/focus.ts'
import { useThreadResourceKey, useThreadTodo, useThreadUsage } from '#renderer/shell/stores/threadResources.ts'
import { openWorkPane } from '#renderer/shell/stores/workPane.ts'
import { MarkStatusLine } from '#renderer/transcript/marks/marks.tsx'
import { turnCaption, needsYouSummary } from '#renderer/transcript/notices/readings.ts'
import { useThreadInfo } from '#renderer/transcript/threadInfo/threadInfo.ts'
import styles from './status.module.css'
import {
  CONTEXT_SHOWN,
  CONTEXT_TIGHT,
  focusText,
  JUST_FINISHED_MS,
  nextWaiting,
  noWaiting,
  workingTime,
} from './statusRules.ts'

interface FooterStatusLineProps {
  facts: Facts
  /** False while a notice elsewhere tells of the connection. */
  showsState: boolean
  onMakeRoom: (() => void) | null
}

const toldStates = ['reconnecting', 'offline', 'blocked', 'stopping', 'stopped']

const standingOf = ({ view, state }: ConversationHandle) => ({
  stats: view.stats && toldStates.includes(view.stats.state) ? view.stats : null,
  need: needsYouSummary(view, state),
  hasApproval: Boolean(view.needsYou?.approvalId),
  activity: turnCaption(view, state.activeTurnId),
  agentTask: view.agents.find((agent) => agent.state === 'running')?.title,
  startedAt: parseTime(state.turns.get(state.activeTurnId ?? '')?.startedAt),
  readyAt: view.outcome?.kind === 'ready' ? view.outcome.at : null,
})

const flag = (isSet: boolean) => (isSet ? '' : undefined)

export function FooterStatusLine({ facts, showsState, onMakeRoom }: FooterStatusLineProps): ReactNode {
  const { id, shared, running, activeTurnId, questionId } = facts
  useLocale()
  const standing = useConversationFacts(standingOf, id)
  const { context } = useThreadInfo()
  const { need = null, startedAt = null, readyAt = null, hasApproval = false } = standing ?? {}
  const answerKey = useShortcutLabel('app.answer')
  const isWorking = running && !need && standing?.stats?.state !== 'stopping'

  const now = Date.now()
  const lingersUntil = !running && !need && readyAt !== null ? readyAt + JUST_FINISHED_MS : 0
  const isActive = isWorking || now < lingersUntil
  useTicks(isWorking ? 1000 : isActive ? 100 : null)
  const waiting = useWaiting(activeTurnId, need !== null)
  const resources = useThreadResourceKey({ followSeq: false })
  const task = useThreadTodo(isWorking ? resources : null).data?.items.find(({ status }) => status === 'in_progress')

  const state = showsState && !need ? (standing?.stats ?? null) : null
  const isMoving = isWorking && showsState && !state
  const focus = isMoving ? focusText(standing?.activity ?? null, [task?.content, standing?.agentTask]) : null
  const worked = isMoving && startedAt !== null ? workingTime(startedAt, waiting, now) : null
  // The Engine is asked again with every tick at most, not with every word.
  const cost = useCost(isActive && resources ? { ...resources, seq: Math.floor(now / 1000) } : null)
  const percent = shared || !context ? 0 : Math.round(context.percent)
  const isQuiet = !need && !state && percent < CONTEXT_TIGHT
  return (
    // biome-ignore lint/a11y/useSemanticElements: these are no fields of a form
    <div
      role="group"
      aria-label={translate('statusline.label')}
      className={styles.line}
      data-status-line=""
      data-stats=""
      data-empty={flag(isQuiet && !focus && worked === null && !cost && percent < CONTEXT_SHOWN)}
      data-quiet={flag(isQuiet)}
      data-active={flag(isActive)}
    >
      {need && (
        <span className={styles.state} data-status-need={need.kind}>
          <MarkStatusLine mark="lantern" word={needText(need.what)} />
        </span>
      )}
      {need && answerKey && (hasApproval || questionId !== null) && <kbd className="key">{answerKey}</kbd>}
      {state && (
        <span className={styles.state}>
          <MarkStatusLine mark={state.mark} word={state.text} />
        </span>
      )}
      {focus && (
        <span className={`cut ${styles.focus}`} dir="auto" title={focus} data-status-working="" data-status-focus="">
          {focus}
        </span>
      )}
      <span className="space" />
      {worked !== null && <span data-status-turn="">{formatDuration(worked)}</span>}
      {cost && (
        <Measure detail="cost" data-status-cost="" title={cost} aria-label={`${translate('overview.cost')}: ${cost}`}>
          {isFilled(RightPanelSlot) ? translate('overview.cost') : cost}
        </Measure>
      )}
      {percent >= CONTEXT_SHOWN && (
        <Measure detail="context" data-status-context={percent} data-tight={flag(percent >= CONTEXT_TIGHT)}>
          {translate('statusline.context', { percent: formatNumber(percent) })}
        </Measure>
      )}
      {percent >= CONTEXT_TIGHT && onMakeRoom && !running && (
        <Button
          ref={handsFocusOn}
          variant="ghost"
          data-size="compact"
          className={styles.room}
          data-status-make-room=""
          onClick={onMakeRoom}
        >
          {translate('sessions.make_room')}
        </Button>
      )}
    </div>
  )
}

function needText(what: string | null): string {
  const state = translate('state.needs_you')
  return what ? translate('state.with', { state, what }) : state
}

interface MeasureProps {
  detail: 'cost' | 'context'
  title?: string
  children: ReactNode
}

/** Leads to its detail in the right panel, where there is one. */
function Measure({ detail, ...props }: MeasureProps): ReactNode {
  const openPane = useOpenPane()
  if (!isFilled(RightPanelSlot)) return <span {...props} className={styles.measure} />
  return <button {...props} type="button" className={styles.measure} onClick={() => openWorkPane(openPane, detail)} />
}

function useTicks(everyMs: number | null): void {
  const [, tick] = useReducer((count: number) => count + 1, 0)
  useEffect(() => {
    if (everyMs === null) return
    const timer = setInterval(tick, everyMs)
    return () => clearInterval(timer)
  }, [everyMs])
}

function useWaiting(turn: string | null, isNeeded: boolean) {
  const [waiting, setWaiting] = useState(noWaiting)
  useEffect(() => {
    const now = Date.now()
    setWaiting((before) => nextWaiting(before, turn, isNeeded, now))
  }, [turn, isNeeded])
  return waiting.turn === turn ? waiting : noWaiting
}

function useCost(resources: Parameters<typeof useThreadUsage>[0]): string | null {
  const { costUsd, partial } = useThreadUsage(resources).data ?? {}
  if (!costUsd) return null
  return partial ? translate('work.cost_at_least', { cost: formatUsd(costUsd) }) : formatUsd(costUsd)
}
