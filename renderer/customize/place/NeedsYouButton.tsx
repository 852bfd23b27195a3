import type { ReactNode } from 'react'
import { useApp, useVuzezStatus } from '#renderer/foundation/state/contexts.ts'
import { translate, translatePlural } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'

/**
 * Leads to the session that has waited longest for the person. Customize covers the one that is open, and its rail stands
 * where the others are listed.
 */
export function NeedsYouButton({ className, onNavigate }: { className?: string; onNavigate?(): void }): ReactNode {
  const first = useVuzezStatus(({ needs }) => needs[0])
  const count = useVuzezStatus(({ needsCount }) => needsCount)
  const openJob = useApp(({ openJob }) => openJob)
  if (!first) return null

  function open() {
    onNavigate?.()
    openJob(first!.id)
  }
  return (
    <Button
      variant="ghost"
      data-size="compact"
      className={className}
      title={translate('common.pair', { a: first.label, b: first.what })}
      onClick={open}
    >
      <StatusLine state="needs-you" size={11} word={translatePlural('sessions.needs_you_hidden', count)} />
    </Button>
  )
}
