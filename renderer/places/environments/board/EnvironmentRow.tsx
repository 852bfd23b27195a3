/*
 * Draws one cloud environment with its state, a remark and the levers to start, stop, edit, make
 * default and delete. The row's record decides the remark and which levers are there; being
 * offline overrides both, since what is known may be out of date. Stopping lives in useStop, which
 * keeps its own busy flag, refreshes the stores and then tells the outcome in a toast. Deleting is
 * handed to the parent through onRemove.
 */
import { type ReactNode, useEffect, useId, useRef, useState } from 'react'
import { signInAgain } from '#renderer/foundation/accountPrivacy.ts'
import type { EnvironmentRowState } from '#renderer/foundation/cloud/board.ts'
import { makeDefaultEnvironment, refreshComputers, refreshPlaces } from '#renderer/foundation/cloud/stores.ts'
import { heatWord, rebuiltWords, troubleWords } from '#renderer/foundation/cloud/words.ts'
import { useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { translateLive, useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button, IconButton } from '#renderer/kit/button/Buttons.tsx'
import { CheckIcon, CircleIcon, MoreIcon, StopIcon, TrashIcon, WarningIcon } from '#renderer/kit/icons/icons.ts'
import { Menu, MenuItem } from '#renderer/kit/menu/Menu.tsx'
import { Chip } from '#renderer/kit/styled/chip/Chip.tsx'
import { StateGlyph } from '#renderer/kit/styled/status/StateGlyph.tsx'
import { environmentSizeLabel } from '#renderer/places/environments/sizes.ts'
import { useOwnToasts } from '#renderer/places/environments/useOwnToasts.ts'
import { cloudPlace, setNewSessionPlace } from '#renderer/places/where/startPlace.ts'
import { openEnvironmentsSheet } from '#renderer/shell/stores/environmentsSheet.ts'
import styles from './board.module.css'
import { stopComputers, stopOutcomeWords } from './levers.ts'

/**
 * Null for 'cold' gives the plain circle and the 'resting' mark instead of a glyph.
 */
const glyphs = { hot: 'ready', warming: 'running', cold: null, failed: 'blocked' } as const

/**
 * The kind ends up in a data attribute, the words in the remark below the row; a warning adds the
 * sign before them.
 */
interface Remark {
  kind: string
  words: string
  isWarning?: boolean
}

/** What one should know about it. */
function remarkOf(row: EnvironmentRowState): Remark | null {
  // One remark at most, the gravest first: pending deletion, then trouble, then files being
  // preserved, then a past rebuild.
  const { env, state, deletionPending, trouble, preserving, rebuilt } = row
  if (deletionPending)
    return { kind: 'deleting', words: translate('env.delete_stopped', { name: env.name }), isWarning: true }
  if (trouble) {
    // Lost files or lost work warn in any state. Other trouble warns only once the environment has
    // failed, and is otherwise just told.
    const isWarning = state === 'failed' || trouble.kind === 'files_lost' || trouble.kind === 'work_lost'
    return { kind: trouble.kind, words: troubleWords(trouble), isWarning }
  }
  // Uses the kind 'rebuilt' as well, so the data attribute can't tell this wait from a finished
  // rebuild.
  if (preserving) return { kind: 'rebuilt', words: translate('environment.preserving_wait') }
  // A rebuild isn't worth a word while the environment is cold.
  return rebuilt && state !== 'cold' ? { kind: 'rebuilt', words: rebuiltWords(rebuilt) } : null
}

/**
 * A component and not a finished text, so that a toast already on screen can follow a change of
 * language.
 */
const StopWords = ({ told, name }: { told: Parameters<typeof stopOutcomeWords>[0]; name: string }) => {
  useLocale()
  return stopOutcomeWords(told, name)
}

/**
 * Stops the computers listed in `running`. The flag belongs to this row, so other rows can be
 * stopped meanwhile.
 */
function useStop({ env, running }: EnvironmentRowState) {
  const api = useHost(({ api }) => api)
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  const tell = useOwnToasts()
  const [isStopping, setStopping] = useState(false)

  async function stop() {
    // The menu and the button lead to the same function, so a second call is dropped here; without
    // a person there is nobody to stop for.
    if (isStopping || !person) return
    setStopping(true)
    const told = await stopComputers(api, person, running)
    // Both refreshes finish before the flag falls. Otherwise the row could briefly offer Stop
    // again on the basis of the old list.
    await Promise.all([refreshComputers(), refreshPlaces()])
    setStopping(false)
    // Any outcome but 'stopped' and 'waiting' has the error tone. 'reauth' gets that tone and a
    // button to sign in again; where a condition is false, the spread adds nothing.
    tell({
      title: <StopWords told={told} name={env.name} />,
      ...(told.kind !== 'stopped' && told.kind !== 'waiting' && { data: { tone: 'error' } }),
      ...(told.kind === 'reauth' && {
        actionProps: { children: translateLive('account.sign_in_again'), onClick: () => void signInAgain(api) },
      }),
    })
  }
  return { isStopping, canStop: running.length > 0, stop: () => void stop() }
}

interface EnvironmentRowProps {
  row: EnvironmentRowState
  offline: boolean
  /**
   * Only asks for the removal; the row itself deletes nothing.
   */
  onRemove(row: EnvironmentRowState): void
}

export function EnvironmentRow({ row, offline, onRemove }: EnvironmentRowProps): ReactNode {
  useLocale()
  const tell = useOwnToasts()
  const startNew = useApp(({ startNew }) => startNew)
  // `isStopping` is taken out, and the rest keeps the hook's own `canStop`, which is narrowed
  // below before use.
  const { isStopping, ...stopping } = useStop(row)
  const { env, state, deletionPending, isDefault } = row
  const { id, name, repositories } = env
  // Start and edit need this. The menu is shut only when offline, so deleting can be tried again
  // while a deletion is pending.
  const isSettled = !offline && !deletionPending
  const canStop = isSettled && stopping.canStop
  const edit = useRef<HTMLButtonElement>(null)
  const remarkId = useId()
  // Offline the remark is left out, and with it the aria-describedby that would point to it.
  const remark = offline ? null : remarkOf(row)

  // What the last effect run saw. A ref, because changing it needn't draw the row again.
  const hadStop = useRef(false)
  useEffect(() => {
    // While stopping, the button is still there, though `canStop` may already be false.
    const has = canStop || isStopping
    // The button that was pressed is gone.
    if (hadStop.current && !has && document.activeElement === document.body) edit.current?.focus()
    // Written after the comparison, since the line above needs the former value. Focus moves to
    // Edit only if the button has just gone and the focus fell back to the body, so a person who
    // has moved elsewhere isn't pulled back.
    hadStop.current = has
  }, [canStop, isStopping])

  function startHere() {
    // The place is set before the session starts, so the new one can begin there. It takes the
    // first repository's branch, or null without a repository.
    setNewSessionPlace(cloudPlace(env), repositories[0]?.branch ?? null)
    startNew()
  }
  async function makeDefault() {
    // The revision goes along with the id. After a refusal the places are fetched again, so
    // another try works from current data.
    const made = await makeDefaultEnvironment(id, env.revision)
    const title = made.ok ? translateLive('settings.cloud.made_default', { name }) : made.words
    tell({ title, ...(!made.ok && { data: { tone: 'error' } }) })
    if (!made.ok) void refreshPlaces()
  }

  // Offline comes before stopping, and stopping before the heat. The glyph below follows the same
  // order, so word and mark agree.
  const word = offline ? translate('state.reconnecting') : isStopping ? translate('state.stopping') : heatWord(state)
  const glyph = offline ? null : isStopping ? 'running' : glyphs[state]
  return (
    <li
      className={styles.row}
      aria-label={name}
      aria-describedby={remark ? remarkId : undefined}
      data-environment-live={id}
      data-environment-state={state}
      data-trouble={row.trouble?.kind}
      data-environment-deleting={deletionPending ? '' : undefined}
    >
      <span aria-hidden className={styles.mark} data-state={glyph ?? 'resting'}>
        {glyph ? <StateGlyph state={glyph} size={12} /> : <CircleIcon size={10} />}
      </span>
      <div className={styles.words}>
        <p className={styles.name}>
          <span className="cut">{name}</span>
          {isDefault && (
            <Chip tone="muted" data-environment-default="">
              {translate('settings.cloud.default')}
            </Chip>
          )}
        </p>
        <small className="cut">{[environmentSizeLabel(env), repositories[0]?.repo].filter(Boolean).join(' · ')}</small>
      </div>
      <span className={styles.standing}>{word}</span>
      <span className={styles.acts}>
        <Button data-size="compact" disabled={!isSettled} onClick={startHere} data-environment-start="">
          {translate('env.start_here')}
        </Button>
        {(canStop || isStopping) && (
          <Button
            variant="ghost"
            data-size="compact"
            aria-label={translate('env.stop_for', { name })}
            loading={isStopping}
            onClick={stopping.stop}
            data-environment-stop=""
          >
            {translate('action.stop')}
          </Button>
        )}
        <Button
          ref={edit}
          variant="ghost"
          data-size="compact"
          aria-label={translate('env.edit_for', { name })}
          disabled={!isSettled}
          onClick={() => openEnvironmentsSheet(`cloud:${id}`)}
          data-environment-edit=""
        >
          {translate('settings.cloud.edit')}
        </Button>
        <Menu
          align="end"
          trigger={
            <IconButton
              label={translate('settings.cloud.more', { name })}
              icon={<MoreIcon />}
              data-size="compact"
              disabled={offline}
              data-environment-more=""
            />
          }
        >
          {canStop && (
            <MenuItem
              label={translate('action.stop')}
              icon={<StopIcon />}
              disabled={isStopping}
              onClick={stopping.stop}
              data-environment-stop-menu=""
            />
          )}
          {!isDefault && (
            <MenuItem
              label={translate('settings.cloud.make_default')}
              icon={<CheckIcon />}
              onClick={() => void makeDefault()}
              data-environment-make-default=""
            />
          )}
          <MenuItem
            label={`${translate('env.delete')}…`}
            icon={<TrashIcon />}
            tone="danger"
            onClick={() => onRemove(row)}
            data-environment-delete=""
          />
        </Menu>
      </span>
      {remark && (
        <p id={remarkId} className={styles.remark} data-environment-note={remark.kind}>
          {remark.isWarning && <WarningIcon size={14} />}
          <span>{remark.words}</span>
        </p>
      )}
    </li>
  )
}
