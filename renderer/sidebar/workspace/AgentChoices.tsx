/*
 * Draws a checkbox for the app's own agent and for each runnable one, and below each chosen
 * foreign agent its menus for model and thinking level. It keeps no choice itself: `wanted` comes
 * from the parent, and every change goes back through onChange as a whole new list. The own agent
 * has the id null throughout and gets no menus. The list handed back by a toggle is never empty,
 * so some agent is always left to begin.
 */
import type { ReactNode } from 'react'
import { type AgentControl, useAgentControls } from '#renderer/composer/models/chip/agentControls.ts'
import pill from '#renderer/composer/permissions/pill.module.css'
import { brandKeyFor } from '#renderer/foundation/page/brands.ts'
import { isFilled } from '#renderer/foundation/slots.ts'
import type { RunnableAgent } from '#renderer/foundation/state/summaries/runnableAgents.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Checkbox } from '#renderer/kit/choice/Checkbox.tsx'
import { AgentIcon, ChevronDownIcon } from '#renderer/kit/icons/icons.ts'
import { BrandMark } from '#renderer/kit/marks/BrandMark.tsx'
import { OptionMenu } from '#renderer/shell/pieces/OptionMenu.tsx'
import { Creature } from '#renderer/shell/slots.ts'
import type { WantedAgent } from './create.ts'
import styles from './workspace.module.css'

interface AgentChoicesProps {
  agents: readonly RunnableAgent[]
  wanted: readonly WantedAgent[]
  /** Where agents are asked what they offer. */
  folder: string | null
  disabled: boolean
  onChange(wanted: readonly WantedAgent[]): void
}

/** Who begins with the work: each that is chosen gets a worktree of its own. */
export function AgentChoices({ agents, wanted, folder, disabled, onChange }: AgentChoicesProps): ReactNode {
  const native = { id: null, name: translate('sessions.agent_native') }
  const find = (id: string | null) => wanted.find((agent) => agent.id === id)

  // Switching on appends, so the list keeps the order of choosing, and the agent starts with model
  // and level null. Switching off the last one is ignored: from [null, 'x'] without null comes
  // ['x'], but taking 'x' away too would leave nothing, so onChange isn't called and the box stays
  // checked.
  function toggle(id: string | null, isOn: boolean) {
    const others = wanted.filter((agent) => agent.id !== id)
    if (isOn) onChange([...others, { id, model: null, level: null }])
    else if (others.length > 0) onChange(others)
  }

  return (
    <fieldset className={styles.crew} data-workspace-agents="">
      <legend>{translate('sessions.agent')}</legend>
      {[native, ...agents].map(({ id, name }) => {
        // This is the very object from `wanted`, so the change below can find it by identity and
        // replace it in place, which keeps the order.
        const chosen = find(id)
        return (
          <div key={id} data-workspace-agent={id ?? 'native'}>
            <Checkbox
              checked={chosen !== undefined}
              disabled={disabled}
              onCheckedChange={(isOn) => toggle(id, isOn)}
              label={
                <span className={styles.agent}>
                  {id === null ? (
                    <OwnMark />
                  ) : (
                    <BrandMark name={name} service={brandKeyFor(id, name)} kind="agent" size={16} />
                  )}
                  {name}
                </span>
              }
            />
            {chosen && id !== null && (
              <AgentDials
                name={name}
                agent={{ ...chosen, id }}
                folder={folder}
                onChange={(next) => onChange(wanted.map((agent) => (agent === chosen ? next : agent)))}
              />
            )}
          </div>
        )
      })}
    </fieldset>
  )
}

/**
 * The creature is drawn only if something has filled its slot; otherwise a plain icon stands in.
 */
const OwnMark = () => (isFilled(Creature) ? <Creature size={16} restOnly /> : <AgentIcon size={16} />)

interface AgentDialsProps {
  name: string
  /**
   * Narrowed to a real id, because the own agent never gets here.
   */
  agent: WantedAgent & { id: string }
  folder: string | null
  onChange(agent: WantedAgent): void
}

function AgentDials({ name, agent, folder, onChange }: AgentDialsProps) {
  const { id, model, level } = agent
  const { models, levels, ask } = useAgentControls({ id, model, thoughtLevel: level }, folder)
  // A control that is null draws no menu at all. The choices are asked for when a menu opens, not
  // when it closes.
  const dial = (control: AgentControl | null, label: string, choose: (value: string) => void) =>
    control && (
      <OptionMenu
        label={label}
        onOpenChange={(open) => open && ask()}
        groups={[{ value: control.current, options: control.choices.map(optionOf), onChange: choose }]}
        trigger={
          <button type="button" className={pill.pill} aria-label={`${name} ${label}: ${nameIn(control)}`}>
            <span className="cut">{nameIn(control)}</span>
            <ChevronDownIcon size={12} className={pill.chevron} />
          </button>
        }
      />
    )
  // A new model sets the level back to null, since the old level may not exist there. A new level
  // keeps the model.
  return (
    <span className={styles.dials} data-workspace-agent-model={id}>
      {/* How hard it can think depends on the model. */}
      {dial(models, translate('model.title'), (value) => onChange({ id, model: value, level: null }))}
      {dial(levels, translate('model.thinking'), (value) => onChange({ ...agent, level: value }))}
    </span>
  )
}

const optionOf = ({ value, name }: { value: string; name: string }) => ({ value, label: name })
/**
 * A current value that isn't among the choices is shown as it is, so the button still says
 * something before the choices are known.
 */
const nameIn = ({ current, choices }: AgentControl) => choices.find(({ value }) => value === current)?.name ?? current
