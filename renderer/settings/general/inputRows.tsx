/** What Enter does in the message box. */
import type { ReactNode } from 'react'
import {
  type MidTurnEnter,
  setMidTurnEnter,
  setSendKey,
  useMidTurnEnter,
  useSendKey,
} from '#renderer/composer/box/preferences.ts'
import { routeHash } from '#renderer/foundation/routes/routes.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { findSettingsRow } from '#renderer/settings/catalogue/pages.ts'
import { useSettingsWindow } from '#renderer/settings/window/context.ts'
import { InfoHint } from '#renderer/shell/pieces/settings/pageParts.tsx'
import { SelectSettingRow } from '#renderer/shell/pieces/settings/rows.tsx'

/**
 * Called while a row renders, so the translation is looked up then and not when the module loads.
 */
const modEnter = () => (isMac ? '⌘↩' : translate('settings.send_key.ctrl_enter'))

/**
 * One setting covers two keys: it holds what the primary key does, and the other key does the
 * opposite. Which key is primary depends on the send key. With 'enter' and 'queue', Enter queues
 * and Ctrl+Enter steers; with 'mod-enter' and 'queue', Ctrl+Enter queues and Ctrl+Shift+Enter
 * steers. The hint is put together from both, so it changes when either row does.
 */
export function MidTurnEnterRow(): ReactNode {
  const { go } = useSettingsWindow()
  const does = useMidTurnEnter()
  const isPlain = useSendKey() === 'enter'
  // The text key is built from the value, so a further action would need its own `action_` text.
  const action = (which: MidTurnEnter) => translate(`settings.input_box.action_${which}`)
  return (
    <SelectSettingRow
      id="mid_turn_enter"
      label={translate('settings.row.mid_turn_enter')}
      line={translate('settings.row.mid_turn_enter.line')}
      value={does}
      onValueChange={setMidTurnEnter}
      options={[
        { value: 'queue', label: translate('settings.mid_turn.queue') },
        { value: 'steer', label: translate('settings.mid_turn.steer') },
      ]}
      below={
        <InfoHint>
          <span>
            {translate('settings.input_box.hint', {
              primary: isPlain ? translate('settings.send_key.enter') : modEnter(),
              primaryAction: action(does),
              alt: isPlain ? modEnter() : isMac ? '⇧⌘↩' : 'Ctrl+Shift+Enter',
              altAction: action(does === 'steer' ? 'queue' : 'steer'),
            })}{' '}
            {findSettingsRow('keyboard_shortcuts') && (
              <a
                href={routeHash({ kind: 'settings', page: 'shortcuts' })}
                onClick={(event) => {
                  // Without this the browser would follow the hash as well, while `go` already
                  // moves the settings window. The link itself is there only if the catalogue has
                  // a row for the shortcuts.
                  event.preventDefault()
                  go('shortcuts')
                }}
              >
                {translate('actions.shortcuts')}
              </a>
            )}
          </span>
        </InfoHint>
      }
    />
  )
}

/**
 * Names the second key through `modEnter`, as the hint of the other row does, so both call it the
 * same on each platform.
 */
export const SendKeyRow = (): ReactNode => (
  <SelectSettingRow
    id="send_key"
    label={translate('settings.row.send_key')}
    line={translate('settings.row.send_key.line')}
    value={useSendKey()}
    onValueChange={setSendKey}
    options={[
      { value: 'enter', label: translate('settings.send_key.enter') },
      { value: 'mod-enter', label: modEnter() },
    ]}
  />
)
