/** The screen of a phone that is simulated on this computer, and a finger on it where that is possible. */
import { type MouseEvent, type ReactNode, useRef } from 'react'
import type { HostApi } from '#core/bridge/hostApi.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { IconButton } from '#renderer/kit/button/Buttons.tsx'
import { RefreshIcon } from '#renderer/kit/icons/icons.ts'
import { Select } from '#renderer/kit/pickers/select/Select.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import type { PaneProps } from '#renderer/panes/panel/pane.ts'
import { RestingPane } from '#renderer/panes/panel/RestingPane.tsx'
import styles from './simulator.module.css'
import { tapPoint } from './tapPoint.ts'
import { type SimulatorDevice, useSimulator } from './useSimulator.ts'

type Simulators = NonNullable<HostApi['simulators']>

/**
 * Hosts without simulators lack this part of the API; the pane then stays empty.
 */
export default function SimulatorPane({ visible }: PaneProps): ReactNode {
  const simulators = useHost(({ api }) => api.simulators)
  return <RestingPane visible={visible}>{simulators && <Phones simulators={simulators} />}</RestingPane>
}

function Phones({ simulators }: { simulators: Simulators }) {
  useLocale()
  // `frame` is null before there is a picture and 'failed' when none could be had. The list of
  // devices stays usable after a failure, so another one can be chosen. Without a picture the
  // message depends on the reason: a failure, an empty list of devices, or else still loading.
  const { devices, device, choose, refresh, frame } = useSimulator(simulators)
  const name = translate('pane.simulator')
  return (
    <section aria-label={name} data-pane="simulator" className={styles.pane}>
      <div className={styles.bar}>
        {device && (
          <Select
            label={name}
            value={device.id}
            options={devices!.map(({ id, label }) => ({ value: id, label }))}
            onValueChange={choose}
            className={styles.devices}
          />
        )}
        <span className="space" />
        <IconButton label={translate('command.refresh')} icon={<RefreshIcon size={14} />} onClick={refresh} />
      </div>
      {device && frame !== null && frame !== 'failed' ? (
        <Screen simulators={simulators} device={device} picture={frame.picture} />
      ) : (
        <p role="status" className={styles.empty}>
          {translate(
            frame === 'failed'
              ? 'state.unavailable'
              : devices?.length === 0
                ? 'simulator.start'
                : 'gallery.state.loading',
          )}
        </p>
      )}
    </section>
  )
}

interface ScreenProps {
  simulators: Simulators
  device: SimulatorDevice
  picture: string
}

/**
 * Shows the latest picture of one device. Only devices whose id starts with 'emulator-' get a
 * button around it; the others get the bare image. The hooks stand before that choice, so that
 * they run in the same order for both.
 */
function Screen({ simulators, device: { id, label }, picture }: ScreenProps) {
  const screen = useRef<HTMLImageElement>(null)
  const { toaster } = useToastManager()
  // The others take no taps.
  if (!id.startsWith('emulator-')) return <img src={picture} alt={label} className={styles.screen} />

  // Turns a click in the window into a point on the phone's screen. It needs the image's box as it
  // is at that moment, since the pane may have been resized since the last click.
  function tap({ clientX, clientY, detail }: MouseEvent) {
    const image = screen.current!
    // Pressed by a key, it has no place.
    const press = detail === 0 ? null : { x: clientX, y: clientY }
    // The picture's own pixels are the measure for taps. With a picture 1080 wide shown at 540
    // from left 10, a press at x 110 is (110 − 10) × 2 = 200 on the phone.
    const size = { width: image.naturalWidth, height: image.naturalHeight }
    // Without a press, as from the keyboard, the middle of the screen is taken. A press beside the
    // picture gives null, and nothing is sent.
    const point = tapPoint(press, image.getBoundingClientRect(), size)
    // Nothing waits for the tap; a failure only shows a message.
    if (point) simulators.tap(id, point.x, point.y).catch(() => toaster.error(translate('actions.not_done')))
  }
  return (
    <button type="button" aria-label={label} data-ring="inside" className={styles.touch} onClick={tap}>
      <img ref={screen} src={picture} alt="" draggable={false} className={styles.screen} />
    </button>
  )
}
