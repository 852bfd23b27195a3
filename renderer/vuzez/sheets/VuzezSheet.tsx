import type { ReactNode } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { MemoryView } from '#renderer/vuzez/memory/MemoryView.tsx'
import { SheetFrame } from './SheetFrame.tsx'

/** The one that is open. */
export function VuzezSheet(): ReactNode {
  useLocale()
  return (
    <SheetFrame kind="memory" title={translate('your_vuzez.memory')}>
      <MemoryView />
    </SheetFrame>
  )
}
