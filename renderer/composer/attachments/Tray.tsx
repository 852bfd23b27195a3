import { memo } from 'react'
import { useStore } from 'zustand'
import { type Box, inSight } from '#renderer/composer/box/box.ts'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'

const Attachments = lazyPart(async () => (await import('./Attachments.tsx')).Attachments)

/** What goes with the message, above the field. Most messages have nothing, so its code comes with the first item. */
export const Tray = memo(function Tray({ box, disabled }: { box: Box; disabled: boolean }) {
  const hasItems = useStore(box.draft, (draft) => inSight(draft).items.length > 0)
  return hasItems && <Attachments box={box} disabled={disabled} />
})
