/*
 * Chooses the sheet's content from the view store. SoulView brings its own SheetFrame, while the
 * memory view is wrapped in one here.
 */
import type { ReactNode } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { useVuzezView } from '#renderer/shell/stores/vuzezView.ts'
import { MemoryView } from '#renderer/vuzez/memory/MemoryView.tsx'
import { SoulView } from '#renderer/vuzez/soul/SoulView.tsx'
import { SheetFrame } from './SheetFrame.tsx'

/** The one that is open. */
export function VuzezSheet(): ReactNode {
  useLocale()
  const sheet = useVuzezView(({ sheet }) => sheet)
  // Whatever is not 'soul' falls through to memory, so another kind needs its own branch.
  if (sheet === 'soul') return <SoulView />
  return (
    <SheetFrame kind="memory" title={translate('your_vuzez.memory')}>
      <MemoryView />
    </SheetFrame>
  )
}
