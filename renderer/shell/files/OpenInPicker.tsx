/** Opens the folder in which the agent works in another program, by default the one that was chosen last. */
import { type ReactNode, useEffect, useState } from 'react'
import type { OpenInTarget } from '#core/records/application.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import {
  pickOpenInTarget,
  readPreferredOpenIn,
  writePreferredOpenIn,
} from '#renderer/foundation/state/shared/openIn.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { ChevronDownIcon, ExternalLinkIcon } from '#renderer/kit/icons/icons.ts'
import { Menu, MenuItem } from '#renderer/kit/menu/Menu.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import styles from './openInPicker.module.css'

/** Without a folder it is that of the window. */
export function OpenInPicker({ folder }: { folder: string | null }): ReactNode {
  useLocale()
  const toasts = useToastManager()
  // Undefined where the host can't open folders in other programs; then nothing is rendered.
  const openIn = useHost(({ api }) => api.openIn)
  const [targets, setTargets] = useState<readonly OpenInTarget[]>([])
  const [preferred, setPreferred] = useState(readPreferredOpenIn)
  const [isBusy, setBusy] = useState(false)

  useEffect(() => {
    // A failed listing is swallowed and leaves the targets as they were, at first empty, which
    // hides the picker.
    openIn?.list().then(setTargets, () => {})
  }, [openIn])

  // Programs that aren't available are dropped before the pick, so a remembered one that has gone
  // isn't offered.
  const usable = targets.filter(({ available }) => available)
  const picked = pickOpenInTarget(usable, preferred)
  // Stands below the hooks, which must run in the same order on each render.
  if (!openIn || !picked) return null

  // Serves both the main button and the menu items.
  async function open({ id, label }: OpenInTarget) {
    // One opening at a time; a second press during the wait does nothing.
    if (isBusy) return
    // Remembered before the outcome is known. If opening fails, the chosen program still becomes
    // the one on the main button, ready for another try.
    setPreferred(id)
    writePreferredOpenIn(id)
    setBusy(true)
    // A rejected call becomes null and ends in the same toast as an answer that isn't ok. The "!"
    // is needed because the check above doesn't narrow inside a function declaration.
    const outcome = await openIn!.open(id, folder).catch(() => null)
    setBusy(false)
    if (!outcome?.ok) toasts.add({ title: translate('open_in.failed', { app: label }) })
  }

  // Staying focusable while disabled keeps the keyboard's place during the wait.
  const busy = { disabled: isBusy, focusableWhenDisabled: true }
  return (
    <span className={styles.picker} data-open-in-picker="">
      <IconButton
        {...busy}
        label={translate('open_in.open_with', { app: picked.label })}
        icon={<ExternalLinkIcon />}
        data-open-in-primary=""
        onClick={() => void open(picked)}
      />
      {usable.length > 1 && (
        <Menu
          align="end"
          trigger={
            <IconButton
              {...busy}
              className={styles.more}
              label={translate('open_in.choose')}
              icon={<ChevronDownIcon />}
              data-open-in-menu=""
            />
          }
        >
          {usable.map((target) => (
            <MenuItem key={target.id} label={target.label} onClick={() => void open(target)} />
          ))}
        </Menu>
      )}
    </span>
  )
}
