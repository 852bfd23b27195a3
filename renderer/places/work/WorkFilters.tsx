/** Which work is shown, and in which order. */
import type { ReactNode, Ref } from 'react'
import { brandKeyFor } from '#renderer/foundation/page/brands.ts'
import type { ExecutorInfo } from '#renderer/foundation/state/summaries/executor.ts'
import {
  WORKER_SORTS,
  WORKER_STATUS_FILTERS,
  type WorkerCounts,
  type WorkerEnvironment,
  type WorkerSort,
} from '#renderer/foundation/state/workers/boards.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { SearchField } from '#renderer/kit/field/SearchField.tsx'
import { CloudIcon, FolderIcon, type Icon, OverviewIcon, SortIcon } from '#renderer/kit/icons/icons.ts'
import { BrandMark } from '#renderer/kit/marks/BrandMark.tsx'
import { classes } from '#renderer/kit/styled/classes.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { OptionMenu } from '#renderer/shell/pieces/OptionMenu.tsx'
import { Creature } from '#renderer/shell/slots.ts'
import type { Board, Looking } from './board.ts'
import type { WorkPreferences } from './preferences.ts'
import styles from './work.module.css'

interface FiltersProps {
  board: Board
  /**
   * Keeps status, environment, sort and grouping. Search, agent and repository go through `onLook`
   * instead.
   */
  preferences: WorkPreferences
  looking: Looking
  /**
   * Is given only the field that changed, so the receiver has to merge it into `looking` and keep
   * the rest.
   */
  onLook(change: Partial<Looking>): void
  onReset(): void
  search: Ref<HTMLInputElement>
}

interface PillProps {
  label: string
  icon?: ReactNode
  /**
   * Left undefined, no number is shown. Zero is shown, and marks the pill as empty unless it is
   * pressed.
   */
  count?: number
  tone?: 'attention' | 'live' | undefined
  isPressed: boolean
  onPress(): void
}

/**
 * A pressed pill isn't marked as empty even at 0, so the filter in force still stands out when it
 * matches nothing.
 */
const Pill = ({ label, icon, count, tone, isPressed, onPress }: PillProps) => (
  <button
    type="button"
    aria-pressed={isPressed}
    data-ring="inside"
    className={classes.tab}
    data-tone={tone}
    data-empty={count === 0 && !isPressed ? '' : undefined}
    onClick={onPress}
  >
    {icon}
    {label}
    {count !== undefined && <span className={styles.count}>{formatNumber(count)}</span>}
  </button>
)

/**
 * `satisfies` checks that each value is an existing text key and still keeps the exact strings,
 * which `translate` needs for its typing.
 */
const statusWords = {
  all: 'sessions.filter.all',
  attention: 'state.needs_you',
  running: 'sessions.filter.running',
  ready: 'sessions.filter.ready',
} as const satisfies Record<string, TextKey>

/**
 * Typed by `WorkerSort`, so a new way of sorting doesn't compile until it has a word here.
 */
const sortWords = {
  attention: 'sessions.sort_attention',
  recent: 'sessions.sort_recent',
  name: 'sessions.sort_name',
  repository: 'projects.composer.repository',
} as const satisfies Record<WorkerSort, TextKey>

/**
 * What is pressed or selected for status, agent, environment and repository is read from
 * `board.chosen`, while changes go out to `preferences` or `onLook`; nothing is kept in here.
 * Pressing a chosen status or agent again sets it back to 'all', and pressing 'all' while it is
 * chosen leaves it so. The agents and the cloud choice appear only when the board says there is
 * something to tell apart, and the reset button only while something is filtered.
 */
export function WorkFilters(props: FiltersProps): ReactNode {
  const { board, preferences, looking, onLook, onReset, search } = props
  // The inner `counts` holds numbers by status. The outer one also has those for agents and the
  // cloud, used further down. A status with 0 gets no tone, nor does 'all'; 3 under 'attention'
  // gives 'attention', and 3 under 'running' or 'ready' gives 'live'.
  const { counts } = board.counts
  const label = translate('nav.search')
  return (
    <section aria-label={translate('sessions.title')}>
      <div className={styles.strip}>
        <fieldset aria-label={translate('sessions.status')}>
          {WORKER_STATUS_FILTERS.map((status) => (
            <Pill
              key={status}
              label={translate(statusWords[status])}
              count={counts[status]}
              tone={status === 'all' || counts[status] === 0 ? undefined : status === 'attention' ? status : 'live'}
              isPressed={status === board.chosen.status}
              onPress={() => preferences.setStatus(status === board.chosen.status ? 'all' : status)}
            />
          ))}
        </fieldset>
        {board.hasCloud && <Environments {...props} />}
        {board.namesAgents && (
          <fieldset aria-label={translate('model.agents')}>
            {board.counts.agents.map((one) => (
              <Pill
                key={one.agent.key}
                label={agentName(one.agent)}
                icon={<AgentMark agent={one.agent} />}
                count={one.count}
                tone={toneOf(one)}
                isPressed={one.agent.key === board.chosen.agent}
                onPress={() => onLook({ agent: one.agent.key === board.chosen.agent ? 'all' : one.agent.key })}
              />
            ))}
          </fieldset>
        )}
      </div>
      <fieldset className={styles.sift} aria-label={translate('work.title')}>
        <SearchField
          ref={search}
          className={styles.search}
          label={label}
          placeholder={label}
          value={looking.search}
          onValueChange={(search) => onLook({ search })}
        />
        <Choice<WorkerSort>
          icon={SortIcon}
          name={translate('work.sort')}
          value={preferences.sort}
          options={WORKER_SORTS.map((value) => ({ value, label: translate(sortWords[value]) }))}
          onChange={preferences.setSort}
        />
        <Choice<WorkPreferences['grouping']>
          icon={OverviewIcon}
          name={translate('work.grouping')}
          value={preferences.grouping}
          options={(['grouped', 'flat'] as const).map((value) => ({
            value,
            label: translate(`work.grouping.${value}`),
          }))}
          onChange={preferences.setGrouping}
        />
        {board.repositories.length > 0 && (
          <Choice
            icon={FolderIcon}
            name={translate('projects.composer.repository')}
            value={board.chosen.repository}
            options={[
              { value: 'all', label: translate('sessions.filter.all') },
              ...board.repositories.map((value) => ({ value, label: value })),
            ]}
            onChange={(repository) => onLook({ repository })}
          />
        )}
        {board.isFiltered && (
          <Button variant="ghost" onClick={onReset}>
            {translate('sessions.reset_filters')}
          </Button>
        )}
      </fieldset>
    </section>
  )
}

/**
 * Attention outweighs running: 1 and 4 give 'attention', 0 and 4 give 'live', 0 and 0 give no
 * tone. Leaving `total` out of the type lets the entries for agents fit as well as the one for the
 * cloud.
 */
const toneOf = ({ attention, running }: Omit<WorkerCounts['cloud'], 'total'>) =>
  attention > 0 ? 'attention' : running > 0 ? 'live' : undefined

/**
 * There is no pill for 'all': it is in force when neither of the two is pressed. The one for this
 * computer has no count and therefore is never marked as empty.
 */
function Environments({ board, preferences }: FiltersProps) {
  const { environment } = board.chosen
  // Pressing the one in force lifts the filter. With 'cloud' chosen, 'cloud' gives 'all' and
  // 'local' gives 'local'.
  const choose = (one: WorkerEnvironment) => preferences.setEnvironment(environment === one ? 'all' : one)
  return (
    <fieldset aria-label={translate('overview.environment')}>
      <Pill
        label={translate('settings.row.this_computer')}
        isPressed={environment === 'local'}
        onPress={() => choose('local')}
      />
      <Pill
        label={translate('environments.kind.cloud')}
        icon={<CloudIcon size={14} />}
        count={board.counts.cloud.count}
        tone={toneOf(board.counts.cloud)}
        isPressed={environment === 'cloud'}
        onPress={() => choose('cloud')}
      />
    </fieldset>
  )
}

/**
 * An 'acp' agent brings its own name. Every other kind is looked up by its kind, so a new one
 * needs a text under `sessions.agent_` followed by that kind.
 */
const agentName = (agent: ExecutorInfo) =>
  agent.kind === 'acp' ? agent.name : translate(`sessions.agent_${agent.kind}`)

/**
 * Kinds other than 'acp' share one figure; only 'acp' agents get a brand mark, found by name and
 * id.
 */
const AgentMark = ({ agent }: { agent: ExecutorInfo }) =>
  agent.kind === 'acp' ? (
    <BrandMark kind="agent" name={agent.name} service={brandKeyFor(agent.name, agent.id)} size={16} />
  ) : (
    <Creature size={14} restOnly />
  )

/**
 * `Value` ties the current value, the options and the callback to one set of strings, so a sort
 * can't be handed to the setter for grouping.
 */
interface ChoiceProps<Value extends string> {
  icon: Icon
  name: string
  value: Value
  options: readonly { value: Value; label: string }[]
  onChange(value: Value): void
}

/**
 * The cast undoes the menu's wider type for what was picked. It holds because the menu is offered
 * only `options`, whose values are all of type `Value`.
 */
function Choice<Value extends string>({ icon: Icon, name, value, options, onChange }: ChoiceProps<Value>) {
  // Serves as the button's text and, after the name, as its spoken label, so `value` should be one
  // of the options. That is why the repository choice puts 'all' in front of the board's own list.
  const chosen = options.find((one) => one.value === value)?.label
  return (
    <OptionMenu
      label={name}
      align="start"
      trigger={
        <Button variant="ghost" icon={<Icon size={14} />} aria-label={`${name}: ${chosen}`}>
          {chosen}
        </Button>
      }
      groups={[{ value, options, onChange: (next) => onChange(next as Value) }]}
    />
  )
}
