import { useState } from 'react'
import { toast } from '#renderer/composer/sending/toast.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import type { ContextWindowUsage } from '#renderer/foundation/state/polled/resources.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import { makeRoom } from '#renderer/foundation/threadActions/changes.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { Meter } from '#renderer/kit/slider/Meter.tsx'
import styles from '#renderer/panes/overview/overview.module.css'
import { StandingContext } from '#renderer/panes/overview/slots.ts'
import {
  type ThreadResourceKey,
  useThreadContext,
  useThreadResourceKey,
} from '#renderer/shell/stores/threadResources.ts'
import { Quiet, restingDetail, WorkPaneSection } from './WorkPaneSection.tsx'

/** How full the model's memory of the conversation is. */
export default restingDetail(function WorkPaneContextSection() {
  const api = useHost(({ api }) => api)
  const key = useThreadResourceKey()
  const [rooms, setRooms] = useState(0)
  const { data: context } = useThreadContext(key && { ...key, seq: key.seq + rooms })
  const compact = key && <CompactButton key={key.threadId} thread={key} onDone={() => setRooms((count) => count + 1)} />
  return (
    <WorkPaneSection id="context" title="overview.context" aside={compact}>
      {key === null ? (
        <Quiet text="work.no_conversation" />
      ) : context ? (
        <ContextWindow {...context} />
      ) : (
        <Quiet text="work.context_empty" />
      )}
      <StandingContext api={api} threadId={key?.threadId ?? null} />
    </WorkPaneSection>
  )
})

function CompactButton({ thread, onDone }: { thread: ThreadResourceKey; onDone(): void }) {
  const api = useHost(({ api }) => api)
  const [busy, setBusy] = useState(false)
  async function compact() {
    if (busy) return
    setBusy(true)
    const isDone = await makeRoom(api, thread.threadId)
    setBusy(false)
    if (isDone) onDone()
    else toast(translate('actions.not_done'))
  }
  return (
    <Button
      variant="ghost"
      data-size="compact"
      data-context-compact=""
      loading={busy}
      disabled={thread.running}
      focusableWhenDisabled
      onClick={() => void compact()}
    >
      {translate('actions.compact')}
    </Button>
  )
}

function ContextWindow({ percent, used, window, compactAt }: ContextWindowUsage) {
  // A server of one's own may not say how much it takes.
  const known = window ?? used
  const label =
    used !== null && window !== null
      ? translate('work.context_used', { used: formatNumber(used), window: formatNumber(window) })
      : translate('overview.context')
  return (
    <>
      {percent !== null ? (
        <Meter value={percent} label={label} valueText={`${formatNumber(Math.round(percent))}%`} />
      ) : (
        known !== null && (
          <p data-context-window="" className={styles.muted}>
            {translatePlural('usage.tokens', known)}
          </p>
        )
      )}
      {compactAt !== null && (
        <p className={styles.muted}>{translate('work.context_room', { n: formatNumber(compactAt) })}</p>
      )}
    </>
  )
}
