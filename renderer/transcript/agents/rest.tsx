/** Of a long group only the first agents are shown, until the person wants to see them all. */
import { type ReactNode, useState } from 'react'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'

/** The names that were pressed; pressed again, they go. */
export function useToggled(): [ReadonlySet<string>, (name: string) => void] {
  const [names, setNames] = useState<ReadonlySet<string>>(new Set())
  function toggle(name: string) {
    const next = new Set(names)
    if (!next.delete(name)) next.add(name)
    setNames(next)
  }
  return [names, toggle]
}

export const restWord = (hiddenCount: number): string =>
  hiddenCount > 0
    ? translate('vuzez.rollup.load_more', { n: formatNumber(hiddenCount) })
    : translate('vuzez.rollup.show_less')

interface RestButtonProps {
  group: { hiddenCount: number; canCollapse: boolean }
  className?: string | undefined
  onToggle(): void
}

export const RestButton = ({ group, className, onToggle }: RestButtonProps): ReactNode =>
  (group.hiddenCount > 0 || group.canCollapse) && (
    <Button variant="ghost" data-size="compact" className={className} onClick={onToggle}>
      {restWord(group.hiddenCount)}
    </Button>
  )
