/** What hangs under a call's line. Folded, that is only what the person shouldn't have to look for. */
import type { ReactNode } from 'react'
import { ToolMediaList } from '#renderer/content/media/ToolMediaList.tsx'
import { isFilled } from '#renderer/foundation/slots.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { execState } from '#renderer/foundation/thread/receipts.ts'
import { factOfCall, isDenied, isLive, toolCategory, toolUseId } from '#renderer/foundation/thread/tools.ts'
import type { ToolRow } from '#renderer/foundation/thread/types.ts'
import { vuzezCardOf } from '#renderer/transcript/cardRecords/collect.ts'
import { ToolChangesView } from '#renderer/transcript/changes/ToolChangesView.tsx'
import { useThreadScopedState } from '#renderer/transcript/messages/rowState.ts'
import { LateResearchBlocks } from '#renderer/transcript/research/late.ts'
import { firstOutputLine, needsAppSetup } from '#renderer/transcript/toolFacts/toolFacts.ts'
import { StoppedByReview } from './AutoReviewBlockView.tsx'
import { ComputerUseGuidance } from './ComputerUseGuidance.tsx'
import { Chevron } from './pieces.tsx'
import { ConnectorResultCard, FactOfCall, McpAppFrame, VuzezCard } from './slots.ts'
import { ToolDetails } from './ToolDetails.tsx'
import styles from './tools.module.css'
import type { ToolApp } from './useToolApp.ts'

/** A label of so many characters has room on its line. */
const mostOnLine = 60

interface ToolBodyProps {
  row: ToolRow
  /** These three are free of secrets. */
  label: string
  command: string | null
  detail: string | null
  app: ToolApp | null
  threadId: string | null
  expanded: boolean
  running: boolean
}

export function ToolBody({ row, label, command, detail, app, threadId, expanded, running }: ToolBodyProps): ReactNode {
  const { item, receipt, card, blocks, autoReviewBlock } = row
  const shows = expanded || running
  const vuzezCard = isFilled(VuzezCard) && vuzezCardOf(item)
  // That the person said no is no error, and its line says so already.
  const hasFailed = execState(item).state === 'failed' && !isDenied(item)
  // What a tool has written shows line by line, as its changes.
  const tellsChanges = expanded && toolCategory(item) === 'write' && item.status === 'completed' && toolUseId(item)
  const errorLine = !shows && detail && hasFailed && !blocks?.refusal && firstOutputLine(detail)
  const isToldByCard = vuzezCard && vuzezCard.kind === 'connection_required' && vuzezCard.reason === errorLine
  // The line above has it already, and shows all of it.
  const isToldByLabel = errorLine === label && label.length <= mostOnLine
  return (
    <div className={styles.under}>
      {shows && command && (
        <pre className={styles.command} data-tool-command="">
          {command}
        </pre>
      )}
      <ToolMediaList item={item} expanded={expanded} />
      {app?.isInline && <McpAppFrame {...app.call} displayMode="inline" onPin={app.open} />}
      {card && <ConnectorResultCard card={card} />}
      {vuzezCard && <VuzezCard card={vuzezCard} item={item} />}
      {factOfCall(item) && <FactOfCall item={item} />}
      {blocks && <LateResearchBlocks blocks={blocks} compact={!expanded} />}
      {shows && detail && !tellsChanges && (
        <div className={styles.output} data-tail={running || receipt.preview.mode === 'tail' ? '' : undefined}>
          <pre data-tool-output="">{detail}</pre>
        </div>
      )}
      {errorLine && !isToldByCard && !isToldByLabel && (
        <p className={styles.errorLine} data-tool-error-inline="">
          {errorLine}
        </p>
      )}
      {needsAppSetup(item) && <ComputerUseGuidance />}
      {autoReviewBlock && <StoppedByReview block={autoReviewBlock} />}
      {threadId && <Changes row={row} threadId={threadId} expanded={expanded} />}
      {expanded && <ToolDetails item={item} label={label} detail={detail} />}
    </div>
  )
}

/** The files that the call changed. Of a write they are the point; of a command, something to ask for. */
function Changes({ row: { item }, threadId, expanded }: { row: ToolRow; threadId: string; expanded: boolean }) {
  const api = useHost(({ api }) => api)
  const category = toolCategory(item)
  const [open, setOpen] = useThreadScopedState(threadId, category === 'write')
  const useId = toolUseId(item)
  if (!expanded || !useId || isLive(item) || (category !== 'write' && category !== 'run')) return null
  return (
    <>
      <button
        type="button"
        className={styles.more}
        aria-expanded={open}
        data-tool-changes=""
        onClick={() => setOpen(!open)}
      >
        <Chevron />
        {translate('tool.changes')}
      </button>
      {open && <ToolChangesView api={api} threadId={threadId} turnId={item.turn_id} toolUseId={useId} />}
    </>
  )
}
