/** Parts of a page that fold away below their heading. What is folded away is still found by the browser's search. */
import { createContext, createElement, type ReactNode, useContext, useId } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { ChevronRightIcon } from '#renderer/kit/icons/icons.ts'
import { CountTicker, formatCount } from '#renderer/kit/layout/pieces/CountTicker.tsx'
import { classes } from '#renderer/kit/styled/classes.ts'
import {
  AccordionHeader,
  AccordionItem,
  AccordionPanel,
  AccordionRoot,
  AccordionTrigger,
  CollapsiblePanel,
  CollapsibleRoot,
  CollapsibleTrigger,
} from './disclosureParts.tsx'
import styles from './sections.module.css'

/**
 * Tells a section whether a group governs it. `SectionGroup` sets it, and `Body` resets it, so
 * that a section nested in another's content doesn't register with the outer group.
 */
const InGroup = createContext(false)

export interface SectionGroupProps {
  children?: ReactNode
  /** Whether several can be open. */
  multiple?: boolean
  value?: readonly string[]
  defaultValue?: readonly string[]
  onValueChange?(value: string[]): void
  className?: string
}

/**
 * Hands the open values on as a fresh array, so a caller may keep or change what it gets.
 * `hiddenUntilFound` is set here once for all panels of the group, which is why `GroupedSection`
 * doesn't repeat it.
 */
export const SectionGroup = ({
  children,
  multiple = false,
  value,
  defaultValue,
  onValueChange,
  className,
}: SectionGroupProps): ReactNode => (
  <AccordionRoot
    className={joinClasses(styles.group, className)}
    hiddenUntilFound
    multiple={multiple}
    value={value}
    defaultValue={defaultValue}
    onValueChange={(open) => onValueChange?.([...open])}
  >
    <InGroup value={true}>{children}</InGroup>
  </AccordionRoot>
)

interface SectionHeadingProps {
  title: ReactNode
  count?: number
}

export function SectionHeading({ title, count = 0 }: SectionHeadingProps): ReactNode {
  // The result isn't used here, and `formatCount` below is given no locale. Removing the hook as
  // unused would take the heading's only tie to the locale away.
  useLocale()
  return (
    <>
      <ChevronRightIcon size={14} className={styles.chevron} />
      <span className={styles.title}>{title}</span>
      {count > 0 ? (
        <>
          <CountTicker value={count} />
          <span className={classes.unseen}>{formatCount(count)}</span>
        </>
      ) : null}
    </>
  )
}

/**
 * Some props count in one setting only: `open`, `defaultOpen` and `onOpenChange` outside a group,
 * `value` within one.
 */
export interface CollapsibleSectionProps extends SectionHeadingProps {
  'aria-label'?: string
  /** Beside the heading, and not part of it: a button or two. */
  aside?: ReactNode
  children?: ReactNode
  /** Tells it from the others of its group. */
  value?: string
  open?: boolean
  defaultOpen?: boolean
  onOpenChange?(open: boolean): void
  headingLevel?: 1 | 2 | 3 | 4 | 5 | 6
  /** The content brings its own distances. */
  flush?: boolean
  className?: string
}

/** Within a `SectionGroup`, the group says which are open. */
export function CollapsibleSection(props: CollapsibleSectionProps): ReactNode {
  // The two are different components, so a section that moves into or out of a group is mounted
  // anew and loses its state.
  return createElement(useContext(InGroup) ? GroupedSection : OwnSection, props)
}

/**
 * Level 3 gives an `h3`. Without content it makes the empty element that `AccordionHeader` takes
 * as its `render`; on its own, a section puts the trigger inside directly.
 */
const heading = (level: number, content?: ReactNode) =>
  createElement(`h${level}`, { className: styles.heading }, content)

const triggerProps = (label: string | undefined) => ({ className: styles.trigger, 'aria-label': label })

const Aside = ({ children }: { children?: ReactNode }) =>
  children ? <div className={styles.aside}>{children}</div> : null

/** Sections within this one are their own. */
const Body = ({ flush, children }: Pick<CollapsibleSectionProps, 'flush' | 'children'>) => (
  <div className={flush ? undefined : styles.body}>
    <InGroup value={false}>{children}</InGroup>
  </div>
)

/**
 * A section that keeps its own open state, or follows `open` if that is given. `aside` stands next
 * to the heading and outside the trigger, as a button must not contain other buttons.
 */
function OwnSection({
  title,
  'aria-label': label,
  count,
  aside,
  children,
  open,
  defaultOpen,
  onOpenChange,
  headingLevel = 3,
  flush,
  className,
}: CollapsibleSectionProps) {
  return (
    <CollapsibleRoot
      className={joinClasses(styles.root, className)}
      open={open}
      defaultOpen={defaultOpen}
      onOpenChange={(next) => onOpenChange?.(next)}
    >
      <div className={styles.header}>
        {heading(
          headingLevel,
          <CollapsibleTrigger {...triggerProps(label)}>
            <SectionHeading title={title} count={count} />
          </CollapsibleTrigger>,
        )}
        <Aside>{aside}</Aside>
      </div>
      <CollapsiblePanel hiddenUntilFound className={styles.panel}>
        <Body flush={flush}>{children}</Body>
      </CollapsiblePanel>
    </CollapsibleRoot>
  )
}

function GroupedSection({
  title,
  'aria-label': label,
  count,
  aside,
  children,
  value,
  headingLevel = 3,
  flush,
  className,
}: CollapsibleSectionProps) {
  // Stable across renders and distinct for each section, so sections without a `value` don't open
  // together. The group's `value` or `defaultValue` can't name such an id, though: a section that
  // these should open needs an explicit `value`.
  const own = useId()
  return (
    <AccordionItem value={value ?? own} className={joinClasses(styles.root, className)}>
      <div className={styles.header}>
        <AccordionHeader render={heading(headingLevel)}>
          <AccordionTrigger {...triggerProps(label)}>
            <SectionHeading title={title} count={count} />
          </AccordionTrigger>
        </AccordionHeader>
        <Aside>{aside}</Aside>
      </div>
      <AccordionPanel className={styles.panel}>
        <Body flush={flush}>{children}</Body>
      </AccordionPanel>
    </AccordionItem>
  )
}
