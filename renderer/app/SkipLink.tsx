import type { ReactNode } from 'react'
import { activeComposer } from '#renderer/foundation/kept/composer.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import styles from './app.module.css'

/** Where one writes, or else what the window is about. */
function focusComposerOrMain() {
  const composer = activeComposer()
  if (composer) composer.focus()
  else document.querySelector<HTMLElement>('main')?.focus()
}

/** The first stop of the Tab key, seen only there. */
export function SkipLink(): ReactNode {
  useLocale()
  return (
    <button type="button" data-skip-link="" className={styles.skip} onClick={focusComposerOrMain}>
      {translate('nav.skip_to_message')}
    </button>
  )
}
