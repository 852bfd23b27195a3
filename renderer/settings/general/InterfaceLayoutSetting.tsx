/*
 * Offers the choice between the two interface layouts as cards with a small drawn picture each.
 * The layout that holds comes from a hook and a pick goes straight to the setter, with no draft in
 * between. The pictures are drawn from tables of bars: those in `window` are common to both
 * layouts, those in `beside` belong to one.
 */
import type { ReactNode } from 'react'
import { type InterfaceLayout, setInterfaceLayout, useInterfaceLayout } from '#renderer/foundation/page/host.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { ChoiceCards } from '#renderer/shell/pieces/settings/pageParts.tsx'
import styles from './general.module.css'

/**
 * Also the order of the cards. A new layout left out here still compiles, whereas `beside` must
 * have an entry for it.
 */
const LAYOUTS: readonly InterfaceLayout[] = ['knowledge', 'engineering']

/**
 * The picked value is narrowed by comparison: anything but 'knowledge' is set as 'engineering', so
 * a third layout would need a case of its own.
 */
export function InterfaceLayoutSetting(): ReactNode {
  const layout = useInterfaceLayout()
  return (
    <div className={styles.layout} data-setting="interface_layout">
      <ChoiceCards
        legend={translate('settings.row.interface_layout')}
        value={layout}
        onValueChange={(value) => setInterfaceLayout(value === 'knowledge' ? value : 'engineering')}
        options={LAYOUTS.map((value) => ({
          value,
          title: translate(`settings.interface_layout.${value}`),
          description: translate(`settings.interface_layout.${value}.line`),
          thumbnail: <Picture layout={value} />,
        }))}
      />
    </div>
  )
}

/**
 * Measured in units of the 354 by 96 view box. A bar without a height is drawn 4 high, and one
 * without ink gets no `data-ink` attribute.
 */
type Bar = [x: number, y: number, width: number, height?: number, ink?: string]

/** A list of sessions and a conversation. */
const window: readonly Bar[] = [
  ...[38, 30, 42, 26].map((width, at): Bar => [20, 16 + at * 10, width]),
  ...[104, 118, 76].map((width, at): Bar => [92, 40 + at * 10, width]),
  [138, 16, 72, 14, 'raised'],
  [84, 76, 134, 12, 'raised'],
  [236, 12, 98, 84, 'sheet'],
]

/** What stands beside it: a document, or changes to code. */
const beside: Record<InterfaceLayout, readonly Bar[]> = {
  knowledge: [[248, 24, 44, 6, 'heading'], ...[74, 70, 74, 40].map((width, at): Bar => [248, 40 + at * 9, width])],
  engineering: [
    [248, 24, 58],
    [248, 33, 66, 5, 'removed'],
    [248, 42, 74, 5, 'added'],
    [248, 51, 48, 5, 'added'],
    [248, 60, 62],
    [236, 72, 98, 1],
    [248, 80, 30],
  ],
}

/**
 * The shared bars are painted first, so that those beside land on top of the sheet that ends
 * `window`. Each key is the bar's corner, so no two bars of one picture may start at the same
 * point. The rounding is half the height, up to 6: 2 for a bar 4 high, 6 for the sheet 84 high.
 */
const Picture = ({ layout }: { layout: InterfaceLayout }) => (
  <svg viewBox="0 0 354 96" className={styles.picture} aria-hidden>
    {[...window, ...beside[layout]].map(([x, y, width, height = 4, ink]) => (
      <rect key={`${x} ${y}`} {...{ x, y, width, height }} rx={Math.min(6, height / 2)} data-ink={ink} />
    ))}
  </svg>
)
