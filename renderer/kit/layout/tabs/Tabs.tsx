/*
 * Renders a row of tabs with their panels from a list of items, on top of the unstyled parts made
 * from the tabs definition. The root part holds the selection and reports changes; the component
 * passes them on and keeps a copy for the uncontrolled case. That copy, or the given value, tells
 * the rect hook when to place the mark under the selected tab again. Names for assistive
 * technology are built from label, count and waiting state, apart from what is drawn, so the two
 * have to be changed together.
 */
import { type ComponentPropsWithoutRef, type ReactNode, useRef, useState } from 'react'
import { useTextDirection } from '#renderer/foundation/page/direction.ts'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { createParts } from '#renderer/kit/core/react/createParts.ts'
import { CountTicker } from '#renderer/kit/layout/pieces/CountTicker.tsx'
import { classes } from '#renderer/kit/styled/classes.ts'
import { StatusLine } from '#renderer/kit/styled/status/StatusLine.tsx'
import { tabs } from './definition.ts'
import styles from './tabs.module.css'
import { useIndicatorRect } from './useIndicatorRect.ts'

/**
 * The keys here are the slot names of the definition, and the values are the elements rendered by
 * default. A tab can still be rendered as something else, such as a link.
 */
export const {
  Root: TabsRoot,
  List: TabsList,
  Tab: TabsTab,
  TabIcon: TabsTabIcon,
  Indicator: TabsIndicator,
  Panel: TabsPanel,
} = createParts(tabs, {
  root: 'div',
  list: 'div',
  tab: 'button',
  'tab-icon': 'span',
  indicator: 'span',
  panel: 'div',
})

/**
 * The value ties a tab to its panel and serves as the React key of both, so it has to be unique
 * within the list.
 */
export interface TabItem {
  value: string
  label: ReactNode
  icon?: ReactNode
  count?: number
  /** Something in there waits for the person. */
  waiting?: boolean
  disabled?: boolean
  panel?: ReactNode
  /** Further attributes of the tab. */
  data?: Record<`data-${string}`, string | undefined>
}

const countInName = (count: number) => translate('ui.count.in_name', { n: formatNumber(count) })

/** What a tab is called when its words don't say it all. */
export function tabAriaLabel({ label, count = 0, waiting }: TabItem): string | undefined {
  // No name can be put together from a label that is a node. TabContent then adds the count as
  // unseen text instead.
  if (typeof label !== 'string') return undefined
  // A label "Files" with a count of 1234 becomes "Files, 1,234" in English; a count of 0 adds
  // nothing.
  const counted = count > 0 ? label + countInName(count) : label
  const name = waiting ? translate('common.pair', { a: counted, b: translate('state.needs_you') }) : counted
  // Without anything to add, the result is undefined and the tab is named by its own text.
  return name === label ? undefined : name
}

/**
 * The remaining div attributes, aria-label among them, go to the tab list and not to the root;
 * only className lands on the root.
 */
export interface TabsProps extends Omit<ComponentPropsWithoutRef<'div'>, 'defaultValue' | 'onChange' | 'children'> {
  items: readonly TabItem[]
  /**
   * Leaving this undefined makes the tabs keep their own selection, starting from defaultValue.
   */
  value?: string
  defaultValue?: string
  onValueChange?(value: string): void
  /** The arrows only move the focus: for panels that take a while. */
  manual?: boolean
  keepMounted?: boolean
  /** Between the tabs and what they open: what holds for several of them. */
  aside?: ReactNode
  className?: string
}

/**
 * Without a default the first item that is not disabled is selected; if all are disabled, the
 * default stays undefined.
 */
export function Tabs({
  items,
  value,
  defaultValue = items.find(({ disabled }) => !disabled)?.value,
  onValueChange,
  manual = false,
  keepMounted = false,
  aside,
  className,
  ...props
}: TabsProps): ReactNode {
  useLocale()
  const list = useRef<HTMLDivElement>(null)
  // A second record of the selection, next to the one in TabsRoot. It exists so that an
  // uncontrolled change renders this component again and hands the hook a new key.
  const [own, setOwn] = useState(defaultValue)
  const { x, width, ready, animate } = useIndicatorRect(list, '[data-selected]', value ?? own)
  return (
    <TabsRoot
      dir={useTextDirection()}
      className={joinClasses(styles.root, className)}
      value={value}
      defaultValue={defaultValue}
      activation={manual ? 'manual' : 'automatic'}
      onValueChange={(next) => {
        // The root can report that nothing is selected, which onValueChange has no way to say, so
        // null stops here.
        if (next === null) return
        // In the controlled case the copy is left alone, since `value` wins over it; the callback
        // hears of the change in both cases.
        if (value === undefined) setOwn(next)
        onValueChange?.(next)
      }}
    >
      <TabsList {...props} ref={list} className={styles.list} data-has-indicator={ready ? 'true' : undefined}>
        {items.map((item) => (
          <TabsTab
            key={item.value}
            {...item.data}
            value={item.value}
            disabled={item.disabled}
            aria-label={tabAriaLabel(item)}
            data-ring="inside"
            className={`${classes.tab} ${styles.tab}`}
          >
            <TabContent {...item} />
          </TabsTab>
        ))}
        {ready ? (
          <span
            aria-hidden
            data-animate={animate ? 'true' : undefined}
            className={styles.indicator}
            style={{ transform: `translate3d(${x}px, 0, 0)`, width }}
          />
        ) : null}
      </TabsList>
      {aside}
      {items.map((item) => (
        <TabsPanel key={item.value} value={item.value} keepMounted={keepMounted} className={styles.panel}>
          {item.panel}
        </TabsPanel>
      ))}
    </TabsRoot>
  )
}

/**
 * For a plain label the count is spoken through the tab's aria-label, so the unseen text is added
 * only when the label is a node and that name is missing.
 */
const TabContent = ({ label, icon, count = 0, waiting }: TabItem) => (
  <>
    {waiting ? (
      <StatusLine state="needs-you" word={translate('state.needs_you')} markOnly size={12} className={styles.lantern} />
    ) : null}
    {icon ? (
      <span aria-hidden className={styles.icon}>
        {icon}
      </span>
    ) : null}
    <span data-label={typeof label === 'string' ? label : undefined} className={styles.label}>
      {label}
    </span>
    {count > 0 ? (
      <>
        {/* Takes no room, and keeps the count a word of its own for who speaks what they see. */}{' '}
        <CountTicker value={count} />
        {typeof label === 'string' ? null : <span className={classes.unseen}>{countInName(count)}</span>}
      </>
    ) : null}
  </>
)
