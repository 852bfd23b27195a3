/** The application's own updates: how they stand, the next step, and the channel that they come from. */
import { type ReactNode, useState } from 'react'
import type { UpdateCommand } from '#core/records/application.ts'
import type { UpdateState } from '#core/records/hostState.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { Select } from '#renderer/kit/pickers/select/Select.tsx'
import { ProgressBar } from '#renderer/kit/slider/Meter.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { useSettingsWindow } from '#renderer/settings/window/context.ts'
import { handsFocusWithin } from '#renderer/shell/pieces/settings/handFocus.ts'
import { SettingRow } from '#renderer/shell/pieces/settings/rows.tsx'
import { updateStatusText, waitsForCommands } from '#renderer/shell/pieces/updateStatus.ts'
import styles from './application.module.css'

/**
 * Both rows draw from the same update state in host and send commands through useUpdateCommand.
 * What a command leads to comes back as a new update state, not as an answer to the command.
 */
export function UpdateRows(): ReactNode {
  const { host, visible } = useSettingsWindow()
  const { update } = host
  // Without an update state there is nothing to show or to command, so neither row appears,
  // whatever visible says.
  if (!update) return null
  return (
    <>
      {visible('updates') && <UpdatesRow update={update} />}
      {visible('update_channel') && <ChannelRow update={update} />}
    </>
  )
}

/**
 * Made once for the module, because React detaches and attaches a ref callback again whenever its
 * identity changes. Made inside the row, it would run on each render.
 */
const handsFocusToRow = handsFocusWithin('[data-setting]')

/** What the person can do about an update; nothing while it is on its way. */
function nextStep(
  phase: UpdateState['phase'],
): { op: 'check' | 'download' | 'restart' | 'cancel'; label: TextKey } | null {
  switch (phase) {
    case 'available':
      return { op: 'download', label: 'update.download' }
    case 'ready':
      return { op: 'restart', label: 'update.restart' }
    case 'waiting':
      return { op: 'cancel', label: 'update.not_now' }
    case 'downloading':
    case 'installing':
      return null
    // Idle, checking and error end up here. All three offer a check, and only the label differs
    // after an error.
    default:
      return { op: 'check', label: phase === 'error' ? 'update.try_again' : 'settings.update.check_now' }
  }
}

/**
 * The returned function catches its own failures and shows a toast, so its promise doesn't reject.
 * That lets callers drop it with void or hang a finally on it.
 */
function useUpdateCommand() {
  const { api } = useSettingsWindow()
  const toasts = useToastManager()
  return async (command: UpdateCommand) => {
    try {
      await api.update(command)
    } catch {
      toasts.add({ title: translateLive('settings.not_saved') })
    }
  }
}

function UpdatesRow({ update }: { update: UpdateState }) {
  const send = useUpdateCommand()
  // Remembers a check made from this row for as long as the row is mounted. Until then
  // update.latest alone isn't announced: with latest true the row shows its general line, and
  // after a press on the check button it shows the latest text with the current version.
  const [hasChecked, setChecked] = useState(false)
  const { phase, current } = update
  // Null counts as 0, so the bar of a download without a figure stands at 0%.
  const percent = update.percent ?? 0
  const label = translate('settings.row.updates')
  const isLatest = update.latest && hasChecked
  const status = isLatest
    ? `${translate('update.latest')} ${translate('update.version', { version: current })}`
    : updateStatusText(update)

  const step = nextStep(phase)
  // A null step leaves the row without buttons while downloading or installing. The click handler
  // marks the check only after the command has settled, and since it keeps an earlier true, later
  // downloads or restarts don't undo it. The second button comes along only while commands hold
  // the update up.
  const control = step && (
    <>
      {/* Another step is another button, and whoever pressed the one before stays in this row. */}
      <Button
        key={step.op}
        ref={handsFocusToRow}
        variant={step.op === 'restart' ? 'primary' : undefined}
        loading={phase === 'checking'}
        onClick={() => void send({ op: step.op }).finally(() => setChecked((before) => before || step.op === 'check'))}
      >
        {translate(step.label)}
      </Button>
      {waitsForCommands(update) && (
        <Button ref={handsFocusToRow} onClick={() => void send({ op: 'end_commands' })}>
          {translate('workspace.stop_and_quit')}
        </Button>
      )}
    </>
  )

  // The status takes the place of the general line unless it is empty or an error. An error goes
  // into the notice below, keyed by its text so that a different message mounts a new notice.
  return (
    <SettingRow
      id="updates"
      label={label}
      line={
        <span className={styles.figures}>
          {(phase !== 'error' && status) || translate('settings.row.updates.line')}
        </span>
      }
      control={control}
      below={
        phase === 'error' ? (
          <Notice key={status} tone="error">
            {status}
          </Notice>
        ) : phase === 'downloading' ? (
          <ProgressBar labelHidden value={percent} label={label} valueText={`${percent}%`} />
        ) : undefined
      }
    />
  )
}

function ChannelRow({ update }: { update: UpdateState }) {
  const send = useUpdateCommand()
  const label = translate('settings.row.update_channel')
  // The select shows update.channel and not the last choice, so it moves when the new state
  // arrives, and a command that failed leaves it where it was. The handler turns anything but beta
  // into stable, which narrows the value to the two channels that the command takes.
  return (
    <SettingRow
      id="update_channel"
      label={label}
      line={translate('settings.row.update_channel.line')}
      control={
        <Select
          className={styles.channel}
          label={label}
          value={update.channel}
          onValueChange={(next) => void send({ op: 'channel', channel: next === 'beta' ? 'beta' : 'stable' })}
          options={[
            { value: 'stable', label: translate('settings.update.stable') },
            { value: 'beta', label: translate('settings.update.beta') },
          ]}
        />
      }
    />
  )
}
