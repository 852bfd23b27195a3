/** What pages of settings are put together from, around their rows. */
import { type ReactNode, useState } from 'react'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { OptionCard, type OptionCardProps, RadioGroup, type RadioGroupProps } from '#renderer/kit/choice/RadioGroup.tsx'
import { ChevronRightIcon, InfoIcon } from '#renderer/kit/icons/icons.ts'
import { CollapsibleSection } from '#renderer/kit/layout/disclosure/Sections.tsx'
import { Chip, type ChipProps } from '#renderer/kit/styled/chip/Chip.tsx'
import styles from './settings.module.css'

/** `problem` is for a row's extra, with the role "alert". */
export const settingsKitStyles = styles

/**
 * What a page's header and a section have in common; each part is left out when it isn't given.
 */
interface Headed {
  title?: ReactNode
  line?: ReactNode
  /** At the far end of the heading. */
  action?: ReactNode
}

interface SettingsPageHeaderProps extends Headed {
  /**
   * Narrows the optional title of `Headed`: a page must have one, a section need not.
   */
  title: ReactNode
  /**
   * Set on the `h1` itself, so the heading can be referred to whether or not its title is a
   * button.
   */
  titleId?: string
  /** Right beside the title. */
  titleAction?: ReactNode
  /**
   * When given, the title becomes a button with a chevron, inside the `h1`, so that it remains a
   * heading.
   */
  onTitleClick?(): void
}

export function SettingsPageHeader(props: SettingsPageHeaderProps): ReactNode {
  const { title, titleId, line, titleAction, action, onTitleClick } = props
  return (
    <header className={styles.header}>
      <div className={styles.head}>
        <h1 id={titleId}>
          {onTitleClick ? (
            <button type="button" onClick={onTitleClick}>
              {title}
              <ChevronRightIcon />
            </button>
          ) : (
            title
          )}
        </h1>
        {titleAction}
        {action && <div className={styles.action}>{action}</div>}
      </div>
      {line && <p className={styles.line}>{line}</p>}
    </header>
  )
}

interface SettingsSectionProps extends Headed {
  className?: string
  /** On its card. */
  children?: ReactNode
  /**
   * Comes after the card, still inside the section.
   */
  below?: ReactNode
}

/**
 * The row with the heading appears if there is a title or an action, so an action can stand there
 * alone. The card is drawn in any case, even with no children.
 */
export function SettingsSection(props: SettingsSectionProps): ReactNode {
  const { title, line, action, className, children, below } = props
  return (
    <section className={joinClasses(styles.section, className)}>
      {(title || action) && (
        <div className={styles.head}>
          {title && <h2>{title}</h2>}
          {action && <div className={styles.action}>{action}</div>}
        </div>
      )}
      {line && <p className={styles.line}>{line}</p>}
      <div className="card">{children}</div>
      {below}
    </section>
  )
}

type ChoiceCardsProps = Pick<RadioGroupProps, 'legend' | 'description' | 'value' | 'onValueChange' | 'disabled'> & {
  options: readonly OptionCardProps[]
}

/**
 * The value of an option is also its key, so no two options of one group may share a value.
 */
export const ChoiceCards = ({ options, ...group }: ChoiceCardsProps): ReactNode => (
  <RadioGroup {...group} layout="cards">
    {options.map((option) => (
      <OptionCard key={option.value} {...option} />
    ))}
  </RadioGroup>
)

interface AdvancedSettingsProps {
  title?: ReactNode
  /** Opens it when this becomes true, as when a search finds something in it. It can be closed again. */
  forceOpen?: boolean
  /**
   * Counts for the first drawing only; a later change of it has no effect.
   */
  defaultOpen?: boolean
  children?: ReactNode
}

/**
 * Whether it is open belongs to this component, not to its caller, which can only push it open by
 * turning `forceOpen` from false to true.
 */
export function AdvancedSettings({ title, forceOpen = false, defaultOpen = false, children }: AdvancedSettingsProps) {
  useLocale()
  // Remembers the `forceOpen` last seen beside `open`, because only a change of it should act. If
  // the person closes the section while it is true, the two still agree and it stays closed.
  const [state, setState] = useState({ open: defaultOpen || forceOpen, forceOpen })
  // Set while drawing, so React draws again before the old state is seen. From false to true opens
  // the section; from true to false leaves it as it is, so the end of a search doesn't fold away
  // what is being read. The remembered value must be updated here too, or this would repeat
  // without end.
  if (state.forceOpen !== forceOpen) setState({ open: state.open || forceOpen, forceOpen })
  return (
    <CollapsibleSection
      flush
      headingLevel={2}
      className={styles.fold}
      title={title ?? translate('settings.advanced_settings')}
      open={state.open}
      onOpenChange={(open) => setState({ open, forceOpen })}
    >
      <div data-settings-advanced="" className={styles.advanced}>
        {children}
      </div>
    </CollapsibleSection>
  )
}

export const InfoHint = ({ children }: { children?: ReactNode }): ReactNode => (
  <p className={styles.hint}>
    <InfoIcon size={14} />
    {children}
  </p>
)

interface CardActionRowProps {
  icon?: ReactNode
  label?: ReactNode
  onClick?(): void
  disabled?: boolean
  dataTest?: string
}

/**
 * `type` comes after the spread props, so the row stays a plain button and never submits a form
 * around it. Without `dataTest` the attribute is still there, but empty, so a selector for
 * `data-card-action` finds each such row.
 */
export const CardActionRow = ({ icon, label, dataTest = '', ...button }: CardActionRowProps): ReactNode => (
  <button {...button} type="button" className={styles.cardAction} data-card-action={dataTest} data-ring="inside">
    {icon}
    {label}
  </button>
)

/**
 * Lets through only the tone and the content, so pages can't restyle a badge by other props of
 * `Chip`.
 */
export const SettingsBadge = (props: Pick<ChipProps, 'tone' | 'children'>): ReactNode => <Chip {...props} />
