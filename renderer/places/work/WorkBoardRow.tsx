/** One piece of work: what it is, how it stands, and what can be done about it from here. */
import { type KeyboardEvent, memo, type ReactNode } from 'react'
import { redactCredentials } from '#core/secrets/credentials.ts'
import type { WorkBoardItem } from '#renderer/foundation/fleet/work.ts'
import { externalAgentModelName } from '#renderer/foundation/engine/agentOptions.ts'
import { brandKeyFor } from '#renderer/foundation/page/brands.ts'
import { workerModelLabel } from '#renderer/foundation/state/list/modelNames.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { ChevronDownIcon, ChevronUpIcon, CloseIcon, PinIcon } from '#renderer/kit/icons/icons.ts'
import { BrandMark } from '#renderer/kit/marks/BrandMark.tsx'
import { hasCommandModifier, pressedLetter } from '#renderer/shell/keyboard/keyTests.ts'
import type { RowFocus } from '#renderer/sidebar/list/useRowFocus.ts'
import { Answers, type RowActions } from './Answers.tsx'
import { FactCell, factsOf } from './facts.tsx'
import { GroupMark } from './marks.tsx'
import { Peek } from './Peek.tsx'
import type { Answering } from './useAnswers.ts'
import styles from './work.module.css'

interface WorkBoardRowProps {
  item: WorkBoardItem
  /**
   * Has to stay the same object between drawings, or `memo` below would draw the row again each
   * time.
   */
  actions: RowActions
  focus: RowFocus
  /** Also where the work is the program's own. */
  namesAgent: boolean
  isPeeked: boolean
  answering: Answering | undefined
  /** The conversation in which this approval is answered. Without one it is answered here. */
  owner: string | null
  /** Something went wrong with it that the person hasn't put aside. */
  hasFailure: boolean
}

/**
 * Has no entry for sessions, as the row shows a kind only for the other three.
 */
const kinds = { approval: 'work.kind.approval', subagent: 'work.kind.subagent', fleet: 'work.kind.fleet' } as const

/** Of what counts as being at work: there something goes on that one sees nothing of. */
const quietStates = ['reconnecting', 'stopping', 'pending', 'queued']

/** What needs nobody is told by its mark. */
function leadOf(item: WorkBoardItem): string | null {
  // Sessions and fleet runs have a state of their own to test; for the other kinds only the group
  // decides.
  const state = item.kind === 'session' ? item.workRow.state : item.kind === 'fleet' ? item.fleetRun.status : ''
  const isQuiet = quietStates.includes(state) || (item.group === 'idle' && item.kind !== 'session')
  // A word returned here is written in the row's second line, and null leaves it to the mark. A
  // running session gives null, a queued one its word. In the idle group a session gives null too,
  // but a fleet run gives its word.
  return isQuiet || item.group === 'needs_you' || item.group === 'failed' ? item.stateWord : null
}

/**
 * Parts of the second line that say who does the work; the caller filters out the nulls. Approvals
 * and fleet runs have none. An agent of kind 'acp' is named every time, the native one only when
 * `namesAgent` is set.
 */
function whoOf(item: WorkBoardItem, namesAgent: boolean): (string | null)[] {
  if (item.kind === 'subagent') return [workerModelLabel({ model: item.agentRun.model, agent: { kind: 'native' } })]
  if (item.kind !== 'session') return []
  const { agent } = item.workRow
  const native = agent.kind === 'native' && namesAgent ? translate('sessions.agent_native') : null
  const name = agent.kind === 'acp' ? agent.name : native
  const model = workerModelLabel(item.workRow, externalAgentModelName)
  // A model that differs from the agent's name only in case isn't said twice: "Alpha" with model
  // "alpha" leaves just "Alpha".
  return [name, model?.toLowerCase() === name?.toLowerCase() ? null : model]
}

/**
 * `memo` compares the props one by one by identity, so a row is drawn again only when one of them
 * is another value. Callers have to keep `actions` and `focus` stable for this to help.
 */
export const WorkBoardRow = memo(function WorkBoardRow(props: WorkBoardRowProps): ReactNode {
  const { item, actions, focus, namesAgent, isPeeked, answering, owner, hasFailure } = props
  const { id, kind, group, title, sessionId, pinned } = item
  // Where a click leads. An owner comes first; an approval without one has no target even if it
  // has a session, because it is answered here, and the click opens the peek instead. Any other
  // item goes to its session, or to the peek if it has none.
  const target = owner ?? (kind === 'approval' ? null : sessionId)
  const lead = leadOf(item)
  // State, who, then detail. Empty parts are removed before the dots are put between them, so
  // there is no dot at either end.
  const words = [lead && <span key="lead">{lead}</span>, ...whoOf(item, namesAgent), detailOf(item)].filter(Boolean)
  const facts = factsOf(item)
  const agent = kind === 'session' && item.workRow.agent.kind === 'acp' ? item.workRow.agent : null

  // P pins, Shift+P and Space peek. Other keys, Enter among them, return before `preventDefault`
  // and so keep their usual effect on a button, which is to click it. Combinations with a command
  // modifier are left to the app's shortcuts.
  function press(event: KeyboardEvent) {
    if (hasCommandModifier(event)) return
    const isPin = pressedLetter(event.nativeEvent) === 'P' && !event.shiftKey
    if (event.key !== ' ' && pressedLetter(event.nativeEvent) !== 'P') return
    // Keeps Space from its default action. The click that would follow on release is stopped
    // separately in `onKeyUp`; without both, Space would peek and then open as well.
    event.preventDefault()
    if (isPin) actions.togglePin(id)
    else actions.togglePeek(id)
  }

  // Focus events bubble in React, so moving between two buttons of the row calls `focus.left` and
  // then `focus.entered` again. A blur with no next element, as when the window loses focus, isn't
  // counted as leaving. Until an approval is decided, its answers take the place of all facts but
  // the first, so `factsOf` must give at least one. The mark gets the state word only when the
  // second line doesn't have it.
  return (
    <li
      className={styles.item}
      data-kind={kind}
      data-work-item={id}
      onFocus={({ currentTarget }) => focus.entered(id, currentTarget)}
      onBlur={({ relatedTarget }) => relatedTarget && focus.left()}
    >
      <button
        type="button"
        className={styles.open}
        data-work-open=""
        aria-expanded={isPeeked}
        onClick={() => (target ? actions.open(target) : actions.togglePeek(id))}
        onKeyDown={press}
        // A press of Space ends with a click.
        onKeyUp={(event) => event.key === ' ' && event.preventDefault()}
      >
        <GroupMark group={group} word={lead ? undefined : item.stateWord} />
        <span className="cut" dir="auto">
          {title}
        </span>
        <small className={styles.kind}>
          {agent && <BrandMark kind="agent" name={agent.name} service={brandKeyFor(agent.name, agent.id)} size={16} />}
          {kind !== 'session' && translate(kinds[kind])}
        </small>
        <small className={`${styles.second} cut`}>
          {words.flatMap((word, at) => (at === 0 ? [word] : [' · ', word]))}
        </small>
      </button>
      {kind === 'approval' && answering !== 'decided' ? (
        <>
          <FactCell {...facts[0]!} />
          <span className={styles.answers}>
            <Answers {...{ actions, owner, answering }} approval={item.approval.approval_id} />
          </span>
        </>
      ) : (
        facts.map((fact) => <FactCell key={fact.name} {...fact} />)
      )}
      <span className={styles.acts}>
        {hasFailure && sessionId && (
          <IconButton
            label={translate('common.pair', { a: translate('sessions.clear_failure_notice'), b: title })}
            icon={<CloseIcon size={14} />}
            data-size="compact"
            onClick={() => actions.dismissFailure(sessionId)}
          />
        )}
        <IconButton
          label={translate(pinned ? 'work.unpin' : 'work.pin')}
          icon={<PinIcon size={14} />}
          aria-pressed={pinned}
          data-size="compact"
          onClick={() => actions.togglePin(id)}
        />
        <IconButton
          label={translate('work.peek')}
          icon={isPeeked ? <ChevronUpIcon size={14} /> : <ChevronDownIcon size={14} />}
          aria-pressed={isPeeked}
          data-size="compact"
          onClick={() => actions.togglePeek(id)}
        />
      </span>
      {isPeeked && <Peek {...{ item, actions, facts, owner, answering }} />}
    </li>
  )
})

/** Whoever allows something sees what. */
function detailOf(item: WorkBoardItem): ReactNode {
  // For an approval the target is shown as code, and the summary only when there is no target.
  // Other kinds show their subtitle. Each of these passes through `redactCredentials` before it is
  // drawn.
  if (item.kind !== 'approval') return item.subtitle && redactCredentials(item.subtitle)
  const { target, summary } = item.approval
  return target ? <code key="target">{redactCredentials(target)}</code> : summary && redactCredentials(summary)
}
