/** Where one is: the way there from the top, each step of which leads back. */
import { createElement, type MouseEvent, type ReactElement, type ReactNode, useRef } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { ChevronDownIcon } from '#renderer/kit/icons/icons.ts'
import { Menu, type MenuProps } from '#renderer/kit/menu/Menu.tsx'
import { Tooltip } from '#renderer/kit/tooltip/Tooltip.tsx'
import styles from './breadcrumbs.module.css'
import { shortenMiddle } from './shortenMiddle.ts'

/**
 * Shared by a single crumb and by the entries of `Breadcrumbs`, which hands whatever it doesn't
 * use itself straight on to `BreadcrumbItem`. A prop added here therefore works in both without
 * further wiring.
 */
interface CrumbProps {
  mark?: ReactNode
  href?: string
  onPress?(): void
  /** The entries of its menu. */
  menu?: ReactNode
  ariaLabel?: string
  description?: string
  tooltip?: ReactNode
}

export interface BreadcrumbItemProps extends CrumbProps {
  text: string
  /** In characters. */
  max?: number
  menuAlign?: MenuProps['align']
  /** In px. */
  chevronSize?: number
  current?: boolean
  heading?: boolean
}

/**
 * The props decide what is rendered: a menu wins over `href`, `href` over `onPress`, and without
 * any of them the crumb is plain text.
 */
export function BreadcrumbItem({
  text,
  max,
  mark,
  href,
  onPress,
  menu,
  menuAlign = 'start',
  chevronSize = 14,
  ariaLabel,
  description,
  tooltip,
  current = false,
  heading = false,
}: BreadcrumbItemProps): ReactNode {
  const label = useRef<HTMLElement>(null)
  // With a `max` of 9, "The project with a long name" becomes "The …name": four characters from
  // either end and the ellipsis.
  const shown = max === undefined ? text : shortenMiddle(text, max)
  const isShortened = shown !== text

  // What can be read whole needs no tooltip.
  const saysMore = () => {
    // Runs only when a tooltip is about to open, so it measures the label as it is laid out then.
    // Both widths are rounded to whole pixels, hence the one pixel of tolerance: 101 against 100
    // doesn't count as cut off.
    const el = label.current
    return tooltip !== undefined || isShortened || (!!el && el.scrollWidth > el.clientWidth + 1)
  }
  const content = (
    <>
      {mark ? (
        <span aria-hidden className={styles.mark}>
          {mark}
        </span>
      ) : null}
      {createElement(
        heading ? 'h1' : 'span',
        { ref: label, dir: 'auto', className: joinClasses(styles.label, heading && styles.heading) },
        shown,
      )}
      {menu ? <ChevronDownIcon size={chevronSize} className={styles.chevron} /> : null}
    </>
  )
  // Plain text gets only these props and keeps its visible words as its content. The name and
  // description in `named` are for the link and the buttons, so `ariaLabel` and `description` have
  // no effect on a crumb that leads nowhere.
  const place = { 'aria-current': current ? ('page' as const) : undefined, children: content }
  const named = {
    ...place,
    // Called by the words of its tooltip, it isn't described by them too.
    'aria-label': ariaLabel ?? text,
    'aria-description': description,
  }
  const look = (kind: string | undefined) => joinClasses(styles.text, current && styles.current, kind)

  if (menu) {
    const trigger = <button {...named} type="button" className={look(styles.switcher)} />
    return (
      <Menu trigger={trigger} align={menuAlign} tooltip={tooltip ?? text} tooltipShouldOpen={saysMore}>
        {menu}
      </Menu>
    )
  }
  // Without `onPress` the browser follows the link as usual. With it the default is prevented, so
  // the address stays as it is unless the handler changes it.
  const follow = (event: MouseEvent) => {
    if (!onPress) return
    event.preventDefault()
    onPress()
  }
  let crumb: ReactElement
  if (href !== undefined) crumb = <a {...named} href={href} className={look(styles.link)} onClick={follow} />
  else if (onPress) crumb = <button {...named} type="button" className={look(styles.link)} onClick={follow} />
  else crumb = <span {...place} className={look(undefined)} />
  return (
    <Tooltip label={tooltip ?? text} shouldOpen={saysMore}>
      {crumb}
    </Tooltip>
  )
}

export interface Breadcrumb extends CrumbProps {
  key: string
  label: string
}

export interface BreadcrumbsProps {
  /** What the navigation is called. */
  label: string
  items: readonly Breadcrumb[]
  current: { label: string; mark?: ReactNode; heading?: boolean }
  /** The entries of a menu that leads to the neighbours of the current place. */
  switcher?: ReactNode
  switcherLabel?: string
  maxChars?: number
  className?: string
}

/**
 * The current place comes last, even when `items` is empty. Each item brings the separator that
 * follows it, so none trails behind the current place. `switcherLabel` counts only when there is a
 * switcher.
 */
export const Breadcrumbs = ({
  label,
  items,
  current,
  switcher,
  switcherLabel,
  maxChars,
  className,
}: BreadcrumbsProps): ReactNode => (
  <nav aria-label={label} className={joinClasses(styles.nav, className)}>
    <ol className={styles.list}>
      {items.map(({ key, label: text, ...item }) => (
        <li key={key} className={styles.item}>
          <BreadcrumbItem {...item} text={text} max={maxChars} menuAlign="center" chevronSize={12} />
          <span aria-hidden className={styles.separator}>
            /
          </span>
        </li>
      ))}
      <li className={styles.item}>
        <BreadcrumbItem
          text={current.label}
          mark={current.mark}
          heading={current.heading}
          max={maxChars}
          menu={switcher}
          ariaLabel={switcher ? (switcherLabel ?? current.label) : undefined}
          current
        />
      </li>
    </ol>
  </nav>
)
