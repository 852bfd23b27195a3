/*
 * Builds the menu entries for what can be done with an agent: stop it, open its pull request, go
 * to its review, copy its identifiers. A caller asks hasAgentMenu first and leaves the menu away
 * when it says no. Both take the values to copy from copiesOf, so a new one belongs there. The
 * actions themselves come in as callbacks.
 */
import type { ReactNode } from 'react'
import { copyText } from '#renderer/foundation/page/copyText.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import type { AgentView } from '#renderer/foundation/thread/types.ts'
import { MenuDivider, MenuItem, Submenu } from '#renderer/kit/menu/Menu.tsx'

interface AgentResultMenuProps {
  agent: AgentView
  canStop: boolean
  onStop(): void
  /** Null where there is no review. */
  onReview: (() => void) | null
  onOpenPr(): void
  onCopied(): void
}

/**
 * The constant type keeps each label a literal text key that translate accepts. An entry without
 * text is dropped by its readers.
 */
const copiesOf = ({ branch, runId, environment }: AgentView) =>
  [
    { label: 'copy.branch', letter: 'B', text: branch },
    { label: 'copy.run_id', letter: 'R', text: runId },
    { label: 'copy.environment', letter: 'E', text: environment },
  ] as const

export const hasAgentMenu = (agent: AgentView, canStop: boolean): boolean =>
  canStop || Boolean(agent.pr?.url || agent.result?.primary) || copiesOf(agent).some(({ text }) => text)

/** The entries of the menu on an agent's card and row. */
export function AgentResultMenu(props: AgentResultMenuProps): ReactNode {
  const { agent, canStop, onStop, onReview, onOpenPr, onCopied } = props
  // Needs both the callback and a primary result, whose label then names the entry.
  const review = onReview && agent.result?.primary
  const copies = copiesOf(agent).filter(({ text }) => text)
  // The caller hears of it when copyText reports success, so a failed copy isn't announced as
  // done.
  const copy = (text: string | null) => {
    if (text && copyText(text)) onCopied()
  }
  // The divider needs something on both sides: with a branch to copy and nothing else, the submenu
  // stands alone.
  return (
    <>
      {canStop && <MenuItem label={translate('action.stop')} shortcut="S" data-letter="S" onClick={onStop} />}
      {agent.pr?.url && (
        <MenuItem label={translate('action.open_pr')} shortcut="P" data-letter="P" onClick={onOpenPr} />
      )}
      {review && <MenuItem label={review.label} shortcut="V" data-letter="V" onClick={onReview} />}
      {copies.length > 0 && (canStop || agent.pr?.url || review) && <MenuDivider />}
      {copies.length > 0 && (
        <Submenu label={translate('action.copy')} shortcut="C">
          {copies.map(({ label, letter, text }) => (
            <MenuItem
              key={label}
              label={translate(label)}
              shortcut={letter}
              data-letter={letter}
              onClick={() => copy(text)}
            />
          ))}
        </Submenu>
      )}
    </>
  )
}
