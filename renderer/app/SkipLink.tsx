import type { ReactNode } from 'react'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { focusComposerOrMain } from '#renderer/shell/stores/focus.ts'
import { useLink } from '#renderer/shell/stores/link.ts'
import styles from './app.module.css'

/** The first stop of the Tab key, seen only there. */
export function SkipLink(): ReactNode {
  useLocale()
  // The page about a wrong link has no message box.
  if (useLink(({ isWrong }) => isWrong)) return null
  return (
    <button type="button" data-skip-link="" className={styles.skip} onClick={focusComposerOrMain}>
      {translate('nav.skip_to_message')}
    </button>
  )
}
