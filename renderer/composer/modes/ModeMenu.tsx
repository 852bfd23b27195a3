/** Choosing the type of a new conversation, and naming that of one that exists. */
import { type ReactNode, useState } from 'react'
import type { ConversationMode } from '#core/engine/modes.ts'
import pill from '#renderer/composer/permissions/pill.module.css'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { lazyPart } from '#renderer/foundation/page/lazyPart.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { ChevronDownIcon } from '#renderer/kit/icons/icons.ts'
import { MenuDivider, MenuItem } from '#renderer/kit/menu/Menu.tsx'
import { Chip } from '#renderer/kit/styled/chip/Chip.tsx'
import { Tooltip } from '#renderer/kit/tooltip/Tooltip.tsx'
import { OptionMenu } from '#renderer/shell/pieces/OptionMenu.tsx'
import type { ModeOption } from './ModeGuide.tsx'
import styles from './modes.module.css'
import { MODE_STANDARD, modeDescription, modeName, modeRefusalText } from './texts.ts'

/**
 * Fetched by a dynamic import, apart from the menu. ModeOption is imported from the same file as a
 * type only; a plain import of a value would load the guide along with the menu.
 */
const ModeGuide = lazyPart(async () => (await import('./ModeGuide.tsx')).ModeGuide)

/**
 * Turns what the Engine says of a mode into a row for the menu and a card for the guide.
 */
function optionOf({ id, name, description, available, reason }: ConversationMode, blocked?: string | null): ModeOption {
  // The block counts before the mode's own reason, and the standard mode is exempt from it. With a
  // block, 'creator' gets that text even if it is available, while an available standard mode gets
  // null and stays open to choice.
  const note = (id !== MODE_STANDARD && blocked) || (available ? null : modeRefusalText(reason))
  return {
    value: id,
    label: modeName(id, name),
    detail: modeDescription(id, description),
    note,
    disabled: note !== null,
  }
}

/**
 * Shared by the pill and ModeLabel, so that both are read out with the kind of thing and its name.
 */
const named = (name: string) => translate('common.pair', { a: translate('mode.menu'), b: name })

export interface ModeMenuProps {
  modes: readonly ConversationMode[]
  value: string
  /** Why only the standard mode can be had. */
  blocked?: string | null
  /**
   * Only 'chip' is written to the markup, as data-size; the default leaves the attribute off.
   */
  size?: 'default' | 'chip'
  /** Somebody else has just chosen for the person: the pill draws their eye. */
  introduced?: boolean
  onChange(id: string): void
}

export function ModeMenu({ modes, value, blocked, size = 'default', introduced = false, onChange }: ModeMenuProps) {
  // Held here, with the guide rendered beside the menu and not inside it, so that the guide
  // doesn't depend on the menu staying open.
  const [isGuideOpen, setGuideOpen] = useState(false)
  const options = modes.map((mode) => optionOf(mode, blocked))
  // A value that isn't among the modes still gets a name: the pages' own text if they know the
  // mode, else its id.
  const name = options.find((option) => option.value === value)?.label ?? modeName(value)
  const label = translate('mode.menu')

  const trigger = (
    <button
      type="button"
      className={joinClasses(pill.pill, styles.trigger)}
      aria-label={named(name)}
      data-mode-menu=""
      data-mode={value}
      data-size={size === 'chip' ? size : undefined}
      data-introduced={introduced || undefined}
    >
      <span className="cut" data-mode-name="">
        {name}
      </span>
      <ChevronDownIcon size={12} className={pill.chevron} />
    </button>
  )
  return (
    <>
      <OptionMenu
        trigger={trigger}
        label={label}
        tooltip={{ label }}
        align="start"
        groups={[{ value, options, onChange }]}
      >
        <MenuDivider />
        <MenuItem label={translate('mode.guide.open')} onClick={() => setGuideOpen(true)} />
      </OptionMenu>
      <ModeGuide open={isGuideOpen} onClose={() => setGuideOpen(false)} {...{ options, value, onChange }} />
    </>
  )
}

/** Names the mode that a conversation was begun in, unless it is the ordinary one. */
export function ModeLabel({ preset }: { preset: string | null | undefined }): ReactNode {
  // The texts below come from translate and not from a prop, so the label is tied to the locale by
  // this call.
  useLocale()
  // A conversation without a preset is treated like one in the standard mode: neither gets a
  // label.
  if (!preset || preset === MODE_STANDARD) return null
  // Only the id is at hand here, without the Engine's name, so a mode that the pages don't know is
  // shown by its id.
  const name = modeName(preset)
  return (
    <Tooltip label={translate('mode.fixed')}>
      <Chip tone="muted" role="note" tabIndex={0} aria-label={named(name)} data-mode-label={preset}>
        {name}
      </Chip>
    </Tooltip>
  )
}
