/*
 * Draws the fields for one member of a mission: name, brief, who does it, and the paths it may
 * write. The values come from the draft through `member`, and each edit goes back through
 * `onChange` as a partial change, so the text is never held here. The one thing kept locally is
 * whether the person has opened the paths. The choice is looked up in `choices` at each render, so
 * it turns stale by itself when what it names is gone.
 */
import { type ReactNode, useId, useState } from 'react'
import { parseWritablePaths } from '#renderer/foundation/fleet/writablePaths.ts'
import { formatNumber } from '#renderer/foundation/texts/formats.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { ChevronDownIcon, CloseIcon } from '#renderer/kit/icons/icons.ts'
import { OptionMenu } from '#renderer/shell/pieces/OptionMenu.tsx'
import { choiceGroups, choiceName, type MissionChoices, staleChoiceText } from './choices.ts'
import type { MissionMember } from './draft.ts'
import styles from './form.module.css'

interface MemberFieldsProps {
  member: MissionMember
  /**
   * Counted from one, as the legend shows it; it is the place in the list, so it shifts when an
   * earlier member is removed.
   */
  number: number
  choices: MissionChoices
  providerPins: boolean
  disabled: boolean
  /** Something is wrong with its paths. */
  isMeant: boolean
  /**
   * Gets just the fields that changed; the form merges them into the member with this id.
   */
  onChange(more: Partial<MissionMember>): void
  /** Without it, it is the only one. */
  onRemove: (() => void) | undefined
}

/** One of the team, written like a small message. */
export function MemberFields(props: MemberFieldsProps): ReactNode {
  const { member, number, choices, providerPins, disabled, isMeant, onChange, onRemove } = props
  const { id, name, brief, choice, paths } = member
  // Read at the first render alone: paths that are already written start open, and emptying the
  // field later doesn't fold it away under the person's hands.
  const [hasOpened, setOpened] = useState(paths !== '')
  // A complaint about the paths forces them open, since the field has to be drawn before the form
  // can focus it. The button stores the opposite of what is seen, so a click during a complaint
  // stores false, and the field folds once the complaint is gone.
  const isOpen = hasOpened || isMeant
  const hintId = useId()
  const choiceLabel = translate('fleet.mission.choice')
  // Null means that the choice can't be had any more: the button then shows the reason in place of
  // a name and carries `data-stale`. A choice whose kind is still loading has a name, the loading
  // text, and so isn't stale.
  const chosen = choiceName(choice, choices, providerPins)
  return (
    <fieldset className={styles.member} data-vuzez-member={id}>
      <legend>{translate('fleet.mission.vuzez', { n: formatNumber(number) })}</legend>
      {onRemove && (
        <IconButton
          label={translate('action.remove')}
          icon={<CloseIcon size={14} />}
          data-size="compact"
          disabled={disabled}
          onClick={onRemove}
        />
      )}
      <input
        aria-label={translate('crew.name')}
        placeholder={translate('crew.name')}
        required
        readOnly={disabled}
        dir="auto"
        value={name}
        onChange={({ target }) => onChange({ name: target.value })}
      />
      <textarea
        rows={2}
        aria-label={translate('fleet.mission.brief')}
        placeholder={translate('fleet.mission.brief')}
        required
        readOnly={disabled}
        dir="auto"
        value={brief}
        onChange={({ target }) => onChange({ brief: target.value })}
      />
      <div className={styles.dials}>
        <OptionMenu
          label={choiceLabel}
          align="start"
          trigger={
            <button
              type="button"
              disabled={disabled}
              aria-label={`${choiceLabel}: ${chosen ?? staleChoiceText(choice)}`}
              data-stale={chosen === null ? '' : undefined}
              data-vuzez-choice={choice}
            >
              <span className="cut">{chosen ?? staleChoiceText(choice)}</span>
              <ChevronDownIcon size={12} />
            </button>
          }
          groups={choiceGroups(choice, choices, { providerPins, onChange: (choice) => onChange({ choice }) })}
        />
        <button type="button" disabled={disabled} aria-expanded={isOpen} onClick={() => setOpened(!isOpen)}>
          {translate('fleet.mission.paths')}
          <ChevronDownIcon size={12} />
        </button>
      </div>
      {!providerPins && choice.startsWith('model:') && <small>{translate('fleet.mission.at_launch')}</small>}
      {isOpen && (
        <div className={styles.paths}>
          <textarea
            rows={2}
            aria-label={translate('fleet.mission.paths')}
            aria-describedby={hintId}
            aria-invalid={parseWritablePaths(paths) === null || undefined}
            readOnly={disabled}
            spellCheck={false}
            dir="ltr"
            data-vuzez-paths={id}
            value={paths}
            onChange={({ target }) => onChange({ paths: target.value })}
          />
          <small id={hintId}>{translate('fleet.mission.paths_hint')}</small>
        </div>
      )}
    </fieldset>
  )
}
