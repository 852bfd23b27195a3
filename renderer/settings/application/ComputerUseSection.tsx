/** Whether agents may use the person's own screen, what that still needs here, and what an agent does there now. */
import { type ReactNode, useEffect } from 'react'
import type { ComputerUsePermission, ComputerUseState } from '#core/records/computerUse.ts'
import { installMarketplaceCandidate } from '#renderer/apps/plugins/requests.ts'
import { named } from '#renderer/foundation/texts/ownWords.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { Switch } from '#renderer/kit/choice/Switch.tsx'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { StateGlyph } from '#renderer/kit/styled/status/StateGlyph.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { OrgNotManagedNote } from '#renderer/settings/organization/policies/OrgLockedSettings.tsx'
import { useSettingsWindow } from '#renderer/settings/window/context.ts'
import type { TextKey } from '#renderer/locales/en/index.ts'
import { handsFocusWithin } from '#renderer/shell/pieces/settings/handFocus.ts'
import { ComputerUseControls } from '#renderer/shell/pieces/ComputerUseControls.tsx'
import { SettingsSection } from '#renderer/shell/pieces/settings/pageParts.tsx'
import { SettingRow } from '#renderer/shell/pieces/settings/rows.tsx'
import { type ComputerUse, isInControl, useComputerUse } from '#renderer/shell/stores/computerUse.ts'
import styles from './computerUse.module.css'

/**
 * Used in two places that can vanish under the person's hands, the controls and the error notice.
 * The switch it names is drawn whatever the state, so there is somewhere for the focus to go.
 */
const handsFocusToSwitch = handsFocusWithin('section', '[role="switch"]')

/**
 * Calls `useComputerUse` once and hands the whole result down, so all rows share one `state`, one
 * `busy` and one `run`. Until the state is known, the switch row stands alone.
 */
export function ComputerUseSection(): ReactNode {
  const use = useComputerUse()
  const { state, busy, run } = use
  useRefreshOnReturn(use)
  // One button with two possible places. On a Mac it goes to the permissions row, because the
  // readiness row disappears there once everything is ready and would take the button along.
  // Elsewhere it stands in the readiness row. It can keep the focus while a check runs.
  const recheck = (
    <Button variant="ghost" disabled={busy} focusableWhenDisabled onClick={() => void run(({ refresh }) => refresh())}>
      {translate('computer_use.permissions.recheck')}
    </Button>
  )
  // False while the state is still null. TypeScript carries the check over to `state`, so the
  // permissions row gets one that is not null.
  const isMac = state?.platform === 'darwin'
  return (
    <SettingsSection title={translate('settings.section.computer_use')}>
      <SwitchRow {...use} />
      {isMac && <PermissionsRow {...use} state={state} recheck={recheck} />}
      {state && <ReadinessRow {...use} state={state} recheck={isMac ? null : recheck} />}
      {state && isInControl(state) && (
        <SettingRow
          id="computer_use_controls"
          label={translate('computer_use.controls.title')}
          control={
            <div ref={handsFocusToSwitch} className={styles.controls}>
              <ComputerUseControls {...use} />
            </div>
          }
        />
      )}
    </SettingsSection>
  )
}

/** What was missing may have been installed or allowed meanwhile. All windows hear of it. */
function useRefreshOnReturn({ host }: ComputerUse) {
  // Two events are needed, since a window can get the focus without having been hidden, and can
  // become visible without getting the focus.
  useEffect(() => {
    if (!host) return
    const refresh = () => {
      // `visibilitychange` also fires when the window is being hidden, and then there is nothing
      // to ask. The call goes straight to the host and not through `run`, so `busy` plays no part,
      // and a failure is dropped because nobody pressed anything.
      if (!document.hidden) host.refresh().catch(() => {})
    }
    addEventListener('focus', refresh)
    document.addEventListener('visibilitychange', refresh)
    return () => {
      removeEventListener('focus', refresh)
      document.removeEventListener('visibilitychange', refresh)
    }
  }, [host])
}

/** The heading above it says its name. */
function SwitchRow({ state, busy, run }: ComputerUse) {
  // Used twice, for the unseen label of the row and for the switch. While the state is unknown the
  // switch is off and disabled. An error takes the place of the status word and appears as a
  // notice below, with its own way to try again.
  const name = translate('settings.section.computer_use')
  return (
    <SettingRow
      id="this_computer"
      label={<span className="unseen">{name}</span>}
      line={<span className={styles.line}>{translate('settings.row.this_computer.line')}</span>}
      extra={
        <>
          {state && !state.error && (
            <p role="status" className={styles.word}>
              {translate(`computer_use.status.${state.mode}`)}
            </p>
          )}
          <OrgNotManagedNote className={styles.word} />
        </>
      }
      control={
        <Switch
          aria-label={name}
          checked={state?.enabled ?? false}
          disabled={!state?.available}
          // It keeps the focus meanwhile.
          readOnly={busy}
          onCheckedChange={(enabled) => void run(({ setEnabled }) => setEnabled(enabled))}
        />
      }
      below={
        state?.error && (
          <div ref={handsFocusToSwitch}>
            <Notice
              tone="warning"
              announce={false}
              title={state.error}
              action={{
                label: translate('actions.retry'),
                // Asks for the state anew; it does not repeat the change that may have led to the
                // error.
                onPress: () => void run(({ refresh }) => refresh()),
                loading: busy,
              }}
            />
          </div>
        )
      }
    />
  )
}

/**
 * Narrows `state` to one that is known. `recheck` is null in the row that does not hold the
 * button.
 */
interface GroupProps extends ComputerUse {
  state: ComputerUseState
  recheck: ReactNode
}

/**
 * Each entry holds the key in the state, the name `openPermission` takes and the text to show. The
 * first two are spelled differently for the screen: `screenRecording` and `screen-recording`.
 * `satisfies` checks them without losing the exact words.
 */
const permissions = [
  ['accessibility', 'accessibility', 'computer_use.permissions.accessibility'],
  ['screenRecording', 'screen-recording', 'computer_use.permissions.screen_recording'],
] as const satisfies [keyof ComputerUseState['permissions'], ComputerUsePermission, TextKey][]

/**
 * Has an entry for each answer the state can give, so the lookup needs no fallback.
 * `not-applicable` reads the same as `unknown`.
 */
const permissionWords = {
  granted: 'computer_use.permissions.granted',
  denied: 'computer_use.permissions.denied',
  unknown: 'computer_use.permissions.unknown',
  'not-applicable': 'computer_use.permissions.unknown',
} as const

function PermissionsRow({ state, run, recheck }: GroupProps) {
  return (
    <SettingRow
      id="computer_use_permissions"
      label={translate('computer_use.permissions.title')}
      control={recheck}
      below={
        <>
          <ul className={styles.checks}>
            {permissions.map(([id, permission, name]) => {
              // This is a word and not a boolean, so it must be compared. `granted` gives the mark
              // `ready` and `denied` gives `missing`; `unknown` falls through to `optional` and
              // still gets the button that opens the permission.
              const granted = state.permissions[id]
              return (
                <Check
                  key={id}
                  mark={granted === 'granted' ? 'ready' : granted === 'denied' ? 'missing' : 'optional'}
                  name={translate(name)}
                  word={translate(permissionWords[granted])}
                  action={
                    granted !== 'granted' && (
                      <Button
                        data-size="compact"
                        onClick={() => void run(({ openPermission }) => openPermission(permission))}
                      >
                        {translate('computer_use.permissions.open')}
                      </Button>
                    )
                  }
                />
              )
            })}
          </ul>
          {state.permissions.screenRecording !== 'granted' && (
            <Notice announce={false} title={translate('computer_use.permissions.screen_recording_restart')} />
          )}
        </>
      }
    />
  )
}

/**
 * The keys are the ids of the checks in the state, so `helper` here is the same id that
 * `isHelperMissing` looks for.
 */
const names = {
  runtime: 'computer_use.readiness.item.runtime',
  node: 'computer_use.readiness.item.node',
  helper: 'computer_use.readiness.item.helper',
  display: 'computer_use.readiness.item.display',
  input: 'computer_use.readiness.item.input',
  screenshot: 'computer_use.readiness.item.screenshot',
  atspi: 'computer_use.readiness.item.atspi',
  powershell: 'computer_use.readiness.item.powershell',
  platform: 'computer_use.readiness.item.platform',
} as const

/** A Mac has nearly all of it, so only what is missing is named there. */
function ReadinessRow({ state, busy, run, recheck }: GroupProps) {
  const { api, ready } = useSettingsWindow()
  const toasts = useToastManager()
  const isMac = state.platform === 'darwin'
  // On a Mac with the node ready and the helper missing, one line is left. On other platforms the
  // ready ones are listed too.
  const checks = state.checks.filter(({ status }) => !isMac || status !== 'ready')
  // With nothing to list the whole row goes, title included. The hooks stand above this line
  // because they have to run on each render.
  if (checks.length === 0) return null

  /** Its files come with the plugin. */
  async function repair() {
    // All steps run as one action, so `busy` covers the installation as well as the last question.
    const next = await run(async ({ setEnabled, refresh }) => {
      // A failure here is passed over, and the steps after it are still tried.
      await api.ensureMarketplace().catch(() => {})
      if (ready) await installMarketplaceCandidate(api, 'ridavuz', 'computer-use')
      // If the use was on, it is switched on once more; if it was off, the state is only read
      // again, so a repair does not switch it on. Either way the new state comes back as `next`.
      return state.enabled ? setEnabled(true) : refresh()
    })
    // Success is judged by the new state and not by the calls: if the helper is still missing, the
    // person is told. Without a new state no toast appears.
    if (next?.checks.some(isHelperMissing)) toasts.add({ title: translate('computer_use.readiness.repair_failed') })
  }
  return (
    <SettingRow
      id="computer_use_readiness"
      label={translate('computer_use.readiness.title')}
      control={recheck}
      below={
        <ul className={styles.checks}>
          {checks.map((check) => (
            <Check
              key={check.id}
              mark={check.status}
              name={named(names, check.id)}
              detail={check.detail && translate(`computer_use.readiness.why.${check.detail}`)}
              word={translate(`computer_use.readiness.${check.status}`)}
              action={
                isMac &&
                isHelperMissing(check) && (
                  <Button data-size="compact" disabled={busy} focusableWhenDisabled onClick={() => void repair()}>
                    {translate('computer_use.readiness.repair')}
                  </Button>
                )
              }
            />
          ))}
        </ul>
      }
    />
  )
}

/**
 * Decides both whether the repair button is offered and whether the repair failed, so the two
 * cannot drift apart.
 */
const isHelperMissing = ({ id, status }: ComputerUseState['checks'][number]) => id === 'helper' && status === 'missing'

/**
 * `mark` takes the status of a readiness check as it is, while the permissions row translates its
 * own words into these three. `action` may be false, which draws nothing.
 */
interface CheckProps {
  mark: 'ready' | 'missing' | 'optional'
  name: string
  word: string
  detail?: string | null | undefined
  action?: ReactNode
}

/**
 * The sign for `missing` and `optional` is a bare element hidden from screen readers, so `word`
 * has to say the same thing in text. `mark` is also the name of the style class, so a new mark
 * needs a class of that name.
 */
const Check = ({ mark, name, word, detail, action }: CheckProps) => (
  <li data-state={mark}>
    {mark === 'ready' ? <StateGlyph state="ready" size={12} /> : <i aria-hidden className={styles[mark]} />}
    <span>
      {name}
      {detail && <small>{detail}</small>}
    </span>
    <span className={styles.word}>{word}</span>
    {action}
  </li>
)
