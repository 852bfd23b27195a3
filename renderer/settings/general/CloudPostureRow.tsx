/*
 * Shows and changes the permission profile that an account has for cloud computers. Without a
 * signed-in person the row only leads to the account page; otherwise `Choice` loads the state when
 * it appears and saves what is picked. Loading and saving both pass through `follow`, which lets
 * only the latest request change what is shown. A profile with full access waits in `pending`
 * until the dialog is answered.
 */
import { type ReactNode, useEffect, useState } from 'react'
import { FullAccessDialog } from '#renderer/composer/permissions/FullAccessDialog.tsx'
import { latest } from '#renderer/foundation/latest.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { Select } from '#renderer/kit/pickers/select/Select.tsx'
import { useSettingsWindow } from '#renderer/settings/window/context.ts'
import { settingsKitStyles as styles } from '#renderer/shell/pieces/settings/pageParts.tsx'
import { SettingRow } from '#renderer/shell/pieces/settings/rows.tsx'
import {
  type CloudPosture,
  type CloudPostureState,
  cloudProfileOptions,
  isFullAccessProfile,
  loadCloudPosture,
  saveCloudPosture,
} from './cloudPosture.ts'

/**
 * A function, so that the label is translated at each render and not just once when the module
 * loads.
 */
const row = () => ({ id: 'cloud_posture', label: translate('settings.row.cloud_posture') })

/** What the agent may do on cloud computers without asking. */
export function CloudPostureRow(): ReactNode {
  const { host, go } = useSettingsWindow()
  const { signedIn, person, incarnation } = host.account
  // The key starts a new `Choice` for another person or incarnation, so a profile or an open
  // question never passes from one account to the next. The loading effect relies on this, as it
  // runs only once.
  if (signedIn && person) return <Choice key={`${person.id} ${incarnation}`} person={person.id} {...{ incarnation }} />
  return (
    <SettingRow
      {...row()}
      line={translate('settings.cloud_posture.signed_out')}
      unavailable
      control={
        <Button data-cloud-posture-sign-in="" onClick={() => go('account')}>
          {translate('settings.row.sign_in')}
        </Button>
      }
    />
  )
}

function Choice({ person, incarnation }: { person: string; incarnation: string | null | undefined }) {
  const { api } = useSettingsWindow()
  const [state, setState] = useState<CloudPostureState | null>(null)
  const [problem, setProblem] = useState<string | null>(null)
  const [isBusy, setBusy] = useState(false)
  /** Taken once the person has said that they mean it. */
  const [pending, setPending] = useState<string | null>(null)
  // React calls `latest` once, so all requests of this row share one `begin`. Each call of it
  // outdates the checks handed out before.
  const [begin] = useState(latest)
  // Without an incarnation the field is left out altogether, not sent as null.
  const account = { accountId: person, ...(incarnation && { accountIncarnation: incarnation }) }

  // Takes its turn before it waits. If a save starts while loading is under way, the late answer
  // of the load can't overwrite that of the save.
  async function follow(asking: Promise<CloudPosture>) {
    const isLatest = begin()
    setBusy(true)
    const answer = await asking
    // An outdated answer must not clear `isBusy` either: a newer request may still be running, and
    // it clears the flag itself.
    if (!isLatest()) return
    setBusy(false)
    setProblem(answer.ok ? null : answer.message)
    // After a failure the last known state stays, so a failed save leaves the select on the
    // earlier profile. The retry button takes its place only when nothing has been loaded yet.
    if (answer.ok) setState(answer.state)
  }
  const load = () => follow(loadCloudPosture(api, account))
  const save = (profile: string) => follow(saveCloudPosture(api, profile, account))
  // biome-ignore lint/correctness/useExhaustiveDependencies: another account is another row
  useEffect(() => {
    void load()
    // Takes a turn without a request, just to outdate the one under way, so its answer is ignored
    // once the row is gone.
    return () => void begin()
  }, [])

  const options = cloudProfileOptions(state?.profiles ?? [])
  // Undefined before loading, and when the current profile isn't among the options; no hint is
  // drawn then.
  const detail = options.find(({ value }) => value === state?.profile)?.detail

  function choose(id: string) {
    const profile = state?.profiles.find((one) => one.id === id)
    // An unknown id or the profile already in force neither saves nor opens the dialog.
    if (!profile || id === state?.profile) return
    if (isFullAccessProfile(profile)) setPending(id)
    else void save(id)
  }

  // `pending` still holds the value of this render after `setPending(null)`, so the dialog can
  // close first and the save still knows its profile.
  function answer(isWanted: boolean) {
    setPending(null)
    if (isWanted && pending !== null) void save(pending)
  }

  return (
    <>
      <SettingRow
        {...row()}
        line={translate('settings.row.cloud_posture.line')}
        extra={
          <>
            {detail && (
              <p className={styles.hint} data-setting-detail="cloud_posture">
                {detail}
              </p>
            )}
            {problem && (
              <p role="alert" className={styles.problem} data-cloud-posture-error="">
                {problem}
              </p>
            )}
          </>
        }
        control={
          !state && problem ? (
            <Button variant="ghost" disabled={isBusy} data-cloud-posture-retry="" onClick={() => void load()}>
              {translate('action.try_again')}
            </Button>
          ) : (
            <Select
              className={styles.value}
              label={row().label}
              value={state?.profile ?? ''}
              options={options}
              disabled={isBusy || !state}
              onValueChange={choose}
            />
          )
        }
      />
      <FullAccessDialog open={pending !== null} onAnswer={answer} />
    </>
  )
}
