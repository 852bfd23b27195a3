/** Which changes the review shows, and how. */
import { type ReactNode, useContext, useEffect, useState } from 'react'
import { usePref } from '#renderer/foundation/kept/usePref.ts'
import { useReviewTarget } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { WhitespaceIcon, WidenIcon, WrapTextIcon } from '#renderer/kit/icons/icons.ts'
import { Select } from '#renderer/kit/pickers/select/Select.tsx'
import { classes } from '#renderer/kit/styled/classes.ts'
import { RightPanelHandleContext } from '#renderer/shell/frame/rightPanel.tsx'
import styles from './pane.module.css'
import type { ShownReview } from './useReview.ts'

/**
 * Whitespace is held by `Review`, as it belongs to the place that the diff is made from. Wrapping
 * isn't passed in: `Review` and this bar both read it from the kept preference through `useWrap`.
 */
interface ReviewScopeBarProps {
  review: ShownReview
  ignoreWhitespace: boolean
  onIgnoreWhitespace(ignores: boolean): void
}

/**
 * Shows only what can be used: scopes if there is more than one, the base in the branch scope if
 * there are candidates, and the whitespace button for local changes. Wrapping is always offered.
 */
export function ReviewScopeBar({ review, ignoreWhitespace, onIgnoreWhitespace }: ReviewScopeBarProps): ReactNode {
  const { scope, scopes, setScope, base, changes } = review
  const [wrap, setWrap] = useWrap()
  const { set: setTarget } = useReviewTarget()
  return (
    <div className={styles.bar}>
      {scopes.length > 1 && (
        // biome-ignore lint/a11y/useSemanticElements: a group of buttons, not of fields
        <div role="group" className={classes.modes} aria-label={translate('review.scope.label')}>
          {scopes.map((one) => (
            <button
              key={one}
              type="button"
              data-ring="inside"
              data-review-scope={one}
              aria-pressed={one === scope}
              onClick={() => {
                // Whoever chooses themselves is done with what they were led to.
                setTarget(null)
                // Dropping the whole target matters here: `useOpenFile` takes out only the path
                // and leaves an agent's key standing.
                setScope(one)
              }}
            >
              {translate(`review.scope.${one}`)}
            </button>
          ))}
        </div>
      )}
      {scope === 'branch' && base && base.candidates.length > 0 && (
        <Select
          label={translate('review.scope.base_branch')}
          placeholder={translate('review.scope.pick_base')}
          className={styles.base}
          value={base.base ?? undefined}
          options={base.candidates.map((name) => ({ value: name, label: name }))}
          onValueChange={base.choose}
        />
      )}
      <span className={styles.later}>
        <IconButton
          data-size="compact"
          label={translate('action.wrap_lines')}
          icon={<WrapTextIcon size={14} />}
          aria-pressed={wrap === 'on'}
          onClick={() => setWrap(wrap === 'on' ? 'off' : 'on')}
        />
        {changes.local && (
          <IconButton
            data-size="compact"
            label={translate('review.ignore_whitespace')}
            icon={<WhitespaceIcon size={14} />}
            aria-pressed={ignoreWhitespace}
            onClick={() => onIgnoreWhitespace(!ignoreWhitespace)}
          />
        )}
        <WidenPanelButton />
      </span>
    </div>
  )
}

/**
 * Lets through the two exact words only and narrows the type to them, so `wrap` can't be any other
 * text.
 */
const isWrap = (text: string): text is 'on' | 'off' => text === 'on' || text === 'off'

/** Long lines go on below, unless the person would rather scroll. */
export const useWrap = () => usePref('review.diff_wrap', isWrap, 'on')

/**
 * In px, like the width they are weighed against. A panel of 300 goes to 560, as 300 + 200 is
 * less; one of 400 goes to 600. From 360 on, the added width decides.
 */
const wide = 560
const more = 200

/** Only a panel beside the conversation has a width of its own. */
function WidenPanelButton() {
  const handle = useContext(RightPanelHandleContext)
  // The width to go back to; null as long as the panel isn't widened. The label and the pressed
  // state are read from it as well.
  const [before, setBefore] = useState<number | null>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: another panel has never been widened
  useEffect(() => setBefore(null), [handle])
  // Has to come after the hooks, which React wants called in the same order in every drawing, with
  // or without a panel.
  if (!handle) return null

  // From 400 the first press resizes to 600 and keeps 400; the second goes back to 400 and forgets
  // it. A width dragged by hand in between isn't noticed: the second press still returns to 400.
  function toggle() {
    const width = handle!.getSize().inPixels
    handle!.resize(before ?? Math.max(wide, width + more))
    setBefore(before === null ? width : null)
  }
  return (
    <IconButton
      data-size="compact"
      label={translate(before === null ? 'review.widen' : 'review.unwiden')}
      icon={<WidenIcon size={14} />}
      aria-pressed={before !== null}
      onClick={toggle}
    />
  )
}
