import { memo } from 'react'
import { isPaneAvailable } from '#renderer/foundation/page/host.ts'
import { isFilled } from '#renderer/foundation/slots.ts'
import { useOpenPane } from '#renderer/foundation/state/contexts.ts'
import { useConversationPart } from '#renderer/foundation/state/useConversation.ts'
import { countAgents } from '#renderer/foundation/thread/agentView.ts'
import { translatePlural } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import { RightPanelSlot } from '#renderer/shell/slots.ts'
import { useThreadResourceKey, useThreadTodo } from '#renderer/shell/stores/threadResources.ts'
import { openWorkPane } from '#renderer/shell/stores/workPane.ts'
import styles from './transcript.module.css'

/** Under the last cell: how many agents and tasks are at work. */
export const LiveLine = memo(function LiveLine() {
  useLocale()
  const openPane = useOpenPane()
  const agents = useConversationPart(({ view }) => countAgents(view.agents, (state) => state === 'running')) ?? 0
  const key = useThreadResourceKey({ followSeq: false })
  const { data: todo } = useThreadTodo(key?.running ? key : null)
  // The key is tested again, so that whatever the hook returns for a null key isn't counted.
  const tasks = (key?.running && todo?.items.filter(({ status }) => status === 'in_progress').length) || 0
  if (!agents && !tasks) return null

  const counts = [
    agents && translatePlural('statusline.agents', agents),
    tasks && translatePlural('statusline.tasks', tasks),
  ]
  // With two agents and no task, `counts` ends in 0. The filter drops it, so no separator is left
  // hanging.
  const line = <StatusLine state="running" word={counts.filter(Boolean).join(' · ')} />
  const marks = { className: styles.live, 'data-live-subagents-line': '' }
  const pane = agents ? 'agents' : 'tasks'
  if (!isFilled(RightPanelSlot) || !isPaneAvailable(pane)) return <p {...marks}>{line}</p>
  return (
    <button type="button" {...marks} onClick={() => openWorkPane(openPane, pane)}>
      {line}
    </button>
  )
})
