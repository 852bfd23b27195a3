/*
 * Shows the deny patterns of a folder's sandbox overlay as one settings row: the fixed protected
 * globs first, with no way to remove them, then the person's own. The list itself belongs to the
 * caller: customGlobs filters what comes in, and adding or removing hands a whole new list to
 * onChange. Only the text being typed and the complaint about it are kept here. A typed pattern is
 * trimmed and must pass problemWith before it goes out.
 */
import { type ReactNode, useState } from 'react'
import { hasControlCharacters, PROTECTED_DENY_GLOBS } from '#core/sandbox/overlay.ts'
import { joinClasses } from '#renderer/foundation/page/joinClasses.ts'
import { isImeComposing } from '#renderer/foundation/state/useConversation.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import fields from '#renderer/kit/field/fields.module.css'
import { Input } from '#renderer/kit/field/Input.tsx'
import { CloseIcon } from '#renderer/kit/icons/icons.ts'
import { handsFocusWithin } from '#renderer/shell/pieces/settings/handFocus.ts'
import { settingsKitStyles as kit } from '#renderer/shell/pieces/settings/pageParts.tsx'
import { SettingRow } from '#renderer/shell/pieces/settings/rows.tsx'
import styles from './sandbox.module.css'

interface DenyGlobsRowProps {
  deny: readonly string[]
  /** They have an effect now. */
  isEnforced: boolean
  /**
   * Stops typing, adding and removing. isEnforced only changes the wording, so a caller that wants
   * the row shut has to set this too.
   */
  isLocked: boolean
  /** Why they have none. */
  note: string | null
  /**
   * Already translated; a complaint about the typed pattern is shown in its place.
   */
  problem: string | null
  /**
   * Gets the complete list after customGlobs, so blanks, repeats and protected globs of a
   * handwritten file are gone with the first change made here.
   */
  onChange(deny: string[]): void
}

/** Those of the person's own; a file that was written by hand can hold anything. */
export const customGlobs = (deny: readonly string[]): string[] =>
  [...new Set(deny.map((glob) => glob.trim()))].filter(
    (glob) => glob && !hasControlCharacters(glob) && !PROTECTED_DENY_GLOBS.includes(glob),
  )

/**
 * A click on a remove button takes away the list item it sits in; the focus then goes to the input
 * of the same row instead of being lost.
 */
const handsFocusToField = handsFocusWithin('[data-setting]', 'input')

/**
 * Expects a trimmed glob, and gives a text key, or null when the glob may be added.
 */
function problemWith(glob: string, own: readonly string[]) {
  if (!glob || hasControlCharacters(glob)) return 'settings.sandbox.deny.invalid'
  if (PROTECTED_DENY_GLOBS.includes(glob)) return 'settings.sandbox.deny.already_protected'
  return own.includes(glob) ? 'settings.sandbox.deny.duplicate' : null
}

export function DenyGlobsRow({ deny, isEnforced, isLocked, note, problem, onChange }: DenyGlobsRowProps): ReactNode {
  const [typed, setTyped] = useState('')
  const [ownProblem, setOwnProblem] = useState<ReturnType<typeof problemWith>>(null)
  const own = customGlobs(deny)
  // The person's own mistake comes before a problem of the file, as it is about what they are
  // doing now.
  const shownProblem = ownProblem ? translate(ownProblem) : problem

  function type(text: string) {
    setTyped(text)
    setOwnProblem(null)
  }

  // Enter gets here even with a blank field, where the button is disabled; problemWith then calls
  // it invalid.
  function add() {
    const glob = typed.trim()
    const found = problemWith(glob, own)
    setOwnProblem(found)
    // The typed text stays in the field, to be corrected.
    if (found) return
    setTyped('')
    onChange([...own, glob])
  }

  return (
    <SettingRow
      id="sandbox_deny_globs"
      label={translate(isEnforced ? 'settings.sandbox.deny.label' : 'settings.sandbox.deny.inactive_label')}
      line={note ?? translate('settings.sandbox.deny.line')}
      unavailable={!isEnforced}
      below={
        <>
          <ul className={styles.globs} aria-label={translate('settings.sandbox.deny.list_label')}>
            {PROTECTED_DENY_GLOBS.map((glob) => (
              <li key={glob}>
                <code>{glob}</code>
                {translate(
                  isEnforced ? 'settings.sandbox.deny.protected_badge' : 'settings.sandbox.deny.inactive_badge',
                )}
              </li>
            ))}
            {own.map((glob) => (
              <li key={glob}>
                <code className="cut">{glob}</code>
                <IconButton
                  ref={handsFocusToField}
                  label={translate('common.pair', { a: translate('settings.sandbox.deny.remove'), b: glob })}
                  icon={<CloseIcon size={12} />}
                  data-size="compact"
                  disabled={isLocked}
                  onClick={() => onChange(own.filter((one) => one !== glob))}
                />
              </li>
            ))}
          </ul>
          <div className={styles.add}>
            <Input
              className={joinClasses(fields.box, kit.input)}
              aria-label={translate('settings.sandbox.deny.input_label')}
              placeholder={translate('settings.sandbox.deny.placeholder')}
              spellCheck={false}
              autoComplete="off"
              autoCapitalize="off"
              disabled={isLocked}
              value={typed}
              onValueChange={type}
              onKeyDown={(event) => {
                // The Enter that accepts a word in an input method must not add the half-written
                // pattern.
                if (event.key === 'Enter' && !isImeComposing(event)) add()
              }}
            />
            <Button disabled={isLocked || !typed.trim()} onClick={add}>
              {translate('settings.sandbox.deny.add')}
            </Button>
          </div>
          {shownProblem && (
            <p role="alert" className={kit.problem}>
              {shownProblem}
            </p>
          )}
        </>
      }
    />
  )
}
