import type { ReactNode } from 'react'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { Region } from '#renderer/shell/frame/Region.tsx'
import type { Pane, PaneProps } from './pane.ts'
import { panes } from './panes.ts'

const parts = new Map<Pane, ReturnType<typeof lazyPart<PaneProps>>>()

function partOf(pane: Pane) {
  const known = parts.get(pane)
  if (known) return known
  const part = lazyPart<PaneProps>(async () => (await panes[pane]!()).default)
  parts.set(pane, part)
  return part
}

/** A pane of the table, fetched when it is first drawn. One that fails takes no other with it. */
export function PaneView({ pane, visible }: { pane: Pane; visible: boolean }): ReactNode {
  const Part = partOf(pane)
  return (
    <Region name={`pane-${pane}`}>
      <Part visible={visible} />
    </Region>
  )
}
