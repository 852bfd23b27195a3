/** The dials of an agent program, beside its name. */
import type { ComponentPropsWithRef, ReactNode } from 'react'
import pill from '#renderer/composer/permissions/pill.module.css'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import type { AgentUsageSummary } from '#renderer/foundation/thread/types.ts'
import { ChevronDownIcon, LightbulbIcon, WarningIcon } from '#renderer/kit/icons/icons.ts'
import { Tooltip } from '#renderer/kit/tooltip/Tooltip.tsx'
import { OptionMenu } from '#renderer/shell/pieces/OptionMenu.tsx'
import { type AgentControl, type ChosenControls, useAgentControls } from './agentControls.ts'
import { useKeyNames, useThinkingKeys } from './chipKeys.ts'
import styles from './chip.module.css'

/**
 * The callbacks only report a choice. Sending it and storing the result is up to the owner, and
 * the dials move when `agent` brings the new value back.
 */
interface AgentDialsProps {
  agent: ChosenControls
  folder: string | null
  isOnTop(): boolean
  onModel(model: string): void
  onLevel(level: string): void
}

/** Which of its models it works with, and how hard that thinks, as far as the agent lets one choose. */
export function AgentDials({ agent, folder, isOnTop, onModel, onLevel }: AgentDialsProps): ReactNode {
  // Models and levels can each be missing, and a dial without its control isn't drawn. Opening
  // either dial calls `ask`.
  const { models, levels, ask } = useAgentControls(agent, folder)
  const keys = useKeyNames('app.thinking')
  // A hook can't be called conditionally, so an agent without levels passes an empty ring and an
  // empty current value. A level chosen by key takes the same way through onLevel as one chosen in
  // the menu.
  useThinkingKeys({
    isOnTop,
    ring: levels?.choices.map(({ value }) => value) ?? [],
    shown: levels?.current ?? '',
    choose: onLevel,
  })
  return (
    <>
      {models && (
        <Dial
          control={models}
          label={translate('model.title')}
          nameOf={(name) => translate('model.chip_label', { name })}
          onOpen={ask}
          onChoose={onModel}
          kind="model"
          data-agent-model={models.current}
        />
      )}
      {levels && (
        <Dial
          control={levels}
          label={translate('model.thinking')}
          nameOf={(effort) => translate('model.thinking_value', { effort })}
          icon={<LightbulbIcon size={14} />}
          onOpen={ask}
          onChoose={onLevel}
          shortcut={keys.shown}
          aria-keyshortcuts={keys.all}
          kind="thought"
          data-agent-thought-level={levels.current}
        />
      )}
    </>
  )
}

/**
 * Whatever else a button accepts, such as the data marks and aria-keyshortcuts, passes through to
 * the trigger.
 */
interface DialProps extends Omit<ComponentPropsWithRef<'button'>, 'children'> {
  /**
   * Becomes part of the attribute names: "model" gives data-agent-model-menu on the menu and
   * data-agent-model-choice on each option.
   */
  kind: 'model' | 'thought'
  control: AgentControl
  label: string
  /**
   * Wraps the chosen name in a phrase for the tooltip and the accessible name; the button itself
   * shows the bare name.
   */
  nameOf(choice: string): string
  icon?: ReactNode
  shortcut?: string | undefined
  /**
   * Called when the menu opens, not when it closes.
   */
  onOpen(): void
  onChoose(value: string): void
}

function Dial({ kind, control, label, nameOf, icon, shortcut, onOpen, onChoose, ...marks }: DialProps) {
  const { current, choices } = control
  // A current value that isn't among the choices stands for itself, so the button is still
  // labelled before the choices are known or when they don't list it.
  const chosen = choices.find(({ value }) => value === current)?.name ?? current
  const name = nameOf(chosen)
  return (
    <OptionMenu
      label={label}
      tooltip={{ label: name, ...(shortcut && { shortcut }) }}
      side="top"
      onOpenChange={(open) => open && onOpen()}
      marks={{ [`data-agent-${kind}-menu`]: '' }}
      groups={[
        {
          label,
          value: current,
          options: choices.map((choice) => ({
            value: choice.value,
            label: choice.name,
            marks: { [`data-agent-${kind}-choice`]: choice.value },
          })),
          // Picking the value that is already set changes nothing, and so sends nothing.
          onChange: (value) => value !== current && onChoose(value),
        },
      ]}
      trigger={
        <button type="button" className={pill.pill} aria-label={name} {...marks}>
          {icon}
          <span className={joinClasses('cut', icon !== undefined && pill.spare)}>{chosen}</span>
          <ChevronDownIcon size={12} className={pill.chevron} />
        </button>
      }
    />
  )
}

interface OptionsProblemProps {
  /** Why the agent doesn't say what it offers, in its own words where it has any. */
  message: string | null
  /**
   * Goes only into the data-agent-options mark; the person reads the message instead.
   */
  code: string
  onRetry(): void
}

/**
 * The whole pill is the retry button. Its accessible name joins the reason and the invitation to
 * try again, so both are announced even where the visible text is cut.
 */
export function OptionsProblem({ message, code, onRetry }: OptionsProblemProps): ReactNode {
  // An empty message counts as none, just like null, and the general words take its place.
  const words = message || translate('agent.options.unavailable')
  const again = translate('action.try_again')
  return (
    <Tooltip label={words}>
      <button
        type="button"
        className={pill.pill}
        aria-label={`${words} ${again}`}
        data-agent-options={code}
        onClick={onRetry}
      >
        <WarningIcon size={14} className={styles.warning} />
        <span className="cut" data-agent-options-words="">
          {words}
        </span>
        <strong className={styles.again}>{again}</strong>
      </button>
    </Tooltip>
  )
}

/** What an agent says it has used: told, and no button. */
export function AgentUsagePill({ usage: { tokens, context, reported } }: { usage: AgentUsageSummary }): ReactNode {
  // Unknown numbers become false and are filtered out, while 0 tokens is a known number and is
  // told. The context needs both used and size: with tokens null, used 50 and size 200 there is
  // one part, and with size null there is none. The loose comparison also covers a context that is
  // missing altogether.
  const parts = [
    tokens !== null && translatePlural('agent.usage.tokens', tokens),
    context?.used != null &&
      context.size !== null &&
      translate('agent.usage.context', { used: formatNumber(context.used), size: formatNumber(context.size) }),
  ].filter((part) => part !== false)
  // Without a report, or with nothing known to tell, there is no pill; otherwise the line below
  // would speak of the cost alone.
  if (!reported || parts.length === 0) return null
  const told = translate('agent.usage.line', { parts: parts.join(' · ') })
  // Ends each line, whatever parts are known, so that token counts aren't taken for a statement
  // about cost.
  const line = `${told} · ${translate('agent.usage.cost_unknown')}`
  return (
    <Tooltip label={line}>
      <span role="status" className={joinClasses('cut', pill.spare, styles.usage)} data-agent-usage="reported">
        {line}
      </span>
    </Tooltip>
  )
}
