/*
 * Shows how many tokens a project's customizations take, from an inventory that was measured
 * elsewhere. The card chooses between the inventory, a skeleton while loading and a line for
 * nothing, then hands the inventory to Room. Room puts warnings first, then a bar for what has a
 * budget, then a list with one row for each kind. The rows take differently shaped records, so
 * Room first brings their items into one shape. What is open or closed is the only state here, and
 * it belongs to the single row.
 */
import { type ReactNode, useState } from 'react'
import { leftOutLabel } from '#renderer/customize/skills/leftOut.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { partNames } from '#renderer/foundation/texts/ownWords.ts'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import { ChevronDownIcon, ChevronUpIcon } from '#renderer/kit/icons/icons.ts'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { Skeleton } from '#renderer/kit/layout/pieces/Skeleton.tsx'
import { Meter } from '#renderer/kit/slider/Meter.tsx'
import { Chip } from '#renderer/kit/styled/chip/Chip.tsx'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { SettingsSection } from '#renderer/shell/pieces/settings/pageParts.tsx'
import { budgetPercentText, type CustomizationInventory, isOverBudget } from './inventory.ts'
import styles from './project.module.css'
import { skillScopeLabel } from './scopes.ts'
import type { Measured } from './useInventory.ts'

/** How much room rules, skills, agents and connectors take. What has a limit has a bar. */
export function CustomizationsCard({ inventory, isLoading }: Measured): ReactNode {
  // A missing list counts as an empty one, and the note about it is then left out. An inventory
  // that is there wins over isLoading, so a new measurement doesn't put the skeleton back over
  // known numbers.
  const notMeasured = inventory?.not_measured ?? []
  return (
    <SettingsSection
      title={translate('settings.section.project_customizations')}
      line={translate('settings.project.customizations_explainer')}
      below={
        inventory && (
          <>
            {inventory.source === 'standing' && (
              <p className={styles.note}>{translate('settings.project.from_latest_session')}</p>
            )}
            {notMeasured.length > 0 && (
              <p className={styles.note}>
                {translate('settings.project.not_measured', { items: partNames(notMeasured).join(', ') })}
              </p>
            )}
          </>
        )
      }
    >
      <div className={styles.room} data-setting="project_customizations">
        {inventory ? (
          <Room inventory={inventory} />
        ) : isLoading ? (
          <Skeleton height={88} />
        ) : (
          <p>{translate('settings.project.customizations_empty')}</p>
        )}
      </div>
    </SettingsSection>
  )
}

/**
 * Refused rules are the graver case, so their error takes the place of the warning about the
 * budget and the two never show together. Rules must be present, while skills, agents and tools
 * may each be missing and then have no row.
 */
function Room({ inventory }: { inventory: CustomizationInventory }) {
  // In the rows below, items comes after the spread so that the reshaped list replaces the raw
  // one. Rules use their path as name and their action as state. Tools are listed by server, with
  // the number of tools as the word. Agents and tools pass no budget, so their rows show no
  // percentage.
  const { rules, skills, agents, mcp_tools: tools } = inventory
  return (
    <>
      {rules.refused ? (
        <Notice tone="error">{translate('settings.project.rules_budget_refused')}</Notice>
      ) : (
        isOverBudget(inventory) && <Notice tone="warning">{translate('settings.project.over_budget')}</Notice>
      )}
      <Budget label="settings.project.rules" {...rules} />
      {skills && skills.budget_tokens > 0 && <Budget label="settings.project.skill_index" {...skills} />}
      <ul>
        <Part
          label="settings.project.rules"
          {...rules}
          items={rules.items.map((rule) => ({
            ...rule,
            name: rule.path,
            word: skillScopeLabel(rule.scope),
            state: rule.action,
          }))}
        />
        {skills && (
          <Part
            label="settings.project.skill_index"
            {...skills}
            items={skills.items.map((skill) => ({ ...skill, word: skillScopeLabel(skill.scope, skill.plugin) }))}
          />
        )}
        {agents && (
          <Part
            label="settings.project.subagents"
            tokens={agents.tokens}
            items={agents.items.map((agent) => ({ ...agent, word: skillScopeLabel(agent.scope) }))}
          />
        )}
        {tools && (
          <Part
            label="settings.project.mcp_tools"
            tokens={tools.tokens}
            items={tools.items.map(({ server, tool_count: count, tokens }) => ({
              ...{ name: server, word: formatNumber(count), tokens },
            }))}
          />
        )}
      </ul>
    </>
  )
}

/**
 * The names follow the inventory's records, so that rules and skills can be spread straight into
 * it.
 */
interface BudgetProps {
  label: TextKey
  tokens: number
  /**
   * Room asks for a skill budget above 0 before it draws that bar. The bar for rules is drawn
   * without such a check.
   */
  budget_tokens: number
}

/**
 * The bar gets the raw token count on a scale up to the budget, not a percentage. Going over isn't
 * cut off here: 1,200 of 1,000 passes 1200 as value and 1000 as max.
 */
const Budget = ({ label, tokens, budget_tokens: budget }: BudgetProps) => (
  <Meter
    label={translate(label)}
    value={tokens}
    max={budget}
    valueText={translate('settings.project.tokens_of_budget', {
      ...{ used: formatNumber(tokens), budget: formatNumber(budget), percent: budgetPercentText(tokens, budget) },
    })}
  />
)

interface PartProps {
  label: TextKey
  tokens: number
  /**
   * Missing and 0 mean the same: no limit, so neither a percentage nor the mark for limited parts.
   */
  budget_tokens?: number
  /**
   * Mentioned in the row only when it is above 0.
   */
  excluded?: number
  /**
   * The word is a scope, or a count for tools. It is part of the list key beside the name, because
   * one name can occur in two scopes. A missing state counts as 'kept', and another state gets a
   * chip that says why the item was left out.
   */
  items: readonly { name: string; word: string; tokens: number; state?: string }[]
}

function Part({ label, tokens, budget_tokens: budget = 0, excluded = 0, items }: PartProps) {
  // Every row starts closed and opens without touching the others.
  const [isOpen, setOpen] = useState(false)
  // The empty string can leave a space at the end of the translated row, which the trim below
  // takes away.
  const percent = budget > 0 ? `· ${budgetPercentText(tokens, budget)}` : ''
  return (
    <li className={styles.part}>
      <i aria-hidden data-limited={budget > 0 ? '' : undefined} />
      <span>
        {translate('settings.project.legend_row', {
          ...{ label: translate(label), tokens: formatNumber(tokens), percent },
        }).trim()}
        {excluded > 0 && ` · ${translate('settings.project.excluded_count', { n: formatNumber(excluded) })}`}
      </span>
      {items.length > 0 && (
        <button type="button" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
          {isOpen
            ? translate('settings.project.hide_breakdowns')
            : translatePlural('settings.project.show_breakdowns', items.length)}
          {isOpen ? <ChevronUpIcon size={12} /> : <ChevronDownIcon size={12} />}
        </button>
      )}
      {isOpen && (
        <ul>
          {items.map(({ name, word, tokens, state = 'kept' }) => (
            <li key={`${word} ${name}`}>
              <code className="cut" title={name}>
                {name}
              </code>
              <small className="cut">{word}</small>
              {state === 'kept' ? <span /> : <Chip tone="muted">{leftOutLabel(state)}</Chip>}
              <span>{formatNumber(tokens)}</span>
            </li>
          ))}
        </ul>
      )}
    </li>
  )
}
