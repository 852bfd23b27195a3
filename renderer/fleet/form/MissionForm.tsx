/** A new mission: what it is for, and who does which part of it. */
import { type FormEvent, type ReactNode, useEffect, useRef, useState } from 'react'
import type { StoreApi } from 'zustand/vanilla'
import type { FleetRun } from '#core/engine/fleet.ts'
import type { FleetCapabilities } from '#renderer/foundation/fleet/capabilities.ts'
import { readPref } from '#renderer/foundation/kept/prefs.ts'
import { useIsHere } from '#renderer/foundation/page/useIsHere.ts'
import { useHost } from '#renderer/foundation/state/contexts.ts'
import type { WorkerRow } from '#renderer/foundation/state/workers/rows.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { BoardPage } from '#renderer/fleet/board/BoardPage.tsx'
import { useTrustObjection } from '#renderer/fleet/useTrustObjection.ts'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { Checkbox } from '#renderer/kit/choice/Checkbox.tsx'
import { isComposing } from '#renderer/kit/core/page/dom.ts'
import { TextArea } from '#renderer/kit/field/TextArea.tsx'
import { TextField } from '#renderer/kit/field/TextField.tsx'
import { PlusIcon } from '#renderer/kit/icons/icons.ts'
import { focusNeighbourOf } from '#renderer/kit/layout/pieces/focusNeighbour.ts'
import { isEditableTarget } from '#renderer/shell/keyboard/editable.ts'
import { openCustomize } from '#renderer/shell/stores/customize.ts'
import { isOverlayOpen } from '#renderer/shell/stores/focus.ts'
import { choiceName, isPending, useMissionChoices } from './choices.ts'
import { changeMember, clearDraft, type MissionDraft, newMember } from './draft.ts'
import styles from './form.module.css'
import { LeaderRow } from './LeaderRow.tsx'
import { MemberFields } from './MemberFields.tsx'
import { objectionTo, queueMission, type Refusal } from './queueMission.ts'
import { mostMembers, saveTeam, teamKey, teamText } from './team.ts'

/**
 * MissionFormGate supplies the draft, the folder, the capabilities and `onClose` itself, and hands
 * the other callbacks through from its own caller.
 */
export interface MissionFormProps {
  store: StoreApi<MissionDraft>
  draft: MissionDraft
  workspace: string
  can: FleetCapabilities
  /** Conversations to which it can belong, where the person has the choice. */
  leaders: readonly WorkerRow[]
  /** The person has just asked for it, so they write on in it. */
  isFresh: boolean
  /**
   * Called before the draft is cleared, and not at all when the person has left the page
   * meanwhile.
   */
  onCreated(run: FleetRun, warnings: readonly string[]): void
  /** There may be a new mission. */
  onRefresh(): void
  /**
   * Comes in addition to the message in the form, when a refusal names a run.
   */
  onPinMismatch(runId: string, message: string): void
  onClose(): void
}

/**
 * Edits the draft in `store` and queues it as a mission. Every word goes straight into the store,
 * which outlives the form; only the current complaint and whether a request is under way are local
 * state. Submitting first checks the draft here, then waits for queueMission, and its result
 * decides whether the draft is cleared, marked as unsure, or given back with a complaint.
 */
export function MissionForm(props: MissionFormProps): ReactNode {
  const { store, draft, workspace, can, isFresh, onClose } = props
  const { name, goal, members, isUnsure } = draft
  const api = useHost(({ api }) => api)
  const person = useHost(({ state }) => state.account.person?.id ?? null)
  const findObjection = useTrustObjection()
  const isHere = useIsHere()
  const { choices, setSaved, readModels } = useMissionChoices(can)
  const [problem, setProblem] = useState<Refusal | null>(null)
  const [busy, setBusy] = useState(false)
  const form = useRef<HTMLFormElement>(null)
  const nameField = useRef<HTMLInputElement>(null)
  const team = useTeam(teamKey(workspace, person))
  const text = teamText(members)
  // A team can be kept when it has a text and none of its choices is already known to be gone.
  const isSavable = text !== null && members.every(({ choice }) => canKeep(choice))

  // Stays true once the effect has run, so the name field is focused at most once for a mounted
  // form, even if the effect is set up again.
  const hasBegun = useRef(false)
  useEffect(() => {
    // It may come back into sight while the person writes elsewhere.
    if (isFresh && !hasBegun.current) nameField.current?.focus({ preventScroll: true })
    hasBegun.current = true
  }, [isFresh])
  useEscape(form, busy, onClose)

  // A saved entry needs a binding. Anything else needs a name, and a choice that is still loading
  // has one, so it doesn't stand in the way; 'unavailable' has none and does.
  function canKeep(choice: string) {
    const vuzez = choices.saved.find(({ key }) => key === choice)
    return vuzez ? vuzez.binding !== null : choiceName(choice, choices, can.providerPins) !== null
  }

  function show(refusal: Refusal) {
    setProblem(refusal)
    // The paths may be folded until `problem` marks this member, so the field to focus can first
    // appear with the next drawing.
    if (refusal.paths !== undefined) focusSoon(`[data-vuzez-paths="${refusal.paths}"]`)
  }

  /** Once it is drawn. */
  function focusSoon(field: string) {
    // The state that was just set isn't in the page yet; the query waits for the next frame and
    // does nothing if the form or the field is gone by then.
    requestAnimationFrame(() => form.current?.querySelector<HTMLElement>(field)?.focus())
  }

  // The limit of `mostMembers` is kept by the button that calls this, not here.
  function add() {
    // The id is made before the member is stored, so that its new fields can be found by it
    // afterwards.
    const member = newMember()
    store.setState({ members: [...members, member] })
    focusSoon(`[data-vuzez-member="${member.id}"] input`)
  }

  function remove(id: string) {
    const fields = form.current?.querySelector<HTMLElement>(`[data-vuzez-member="${id}"]`)
    // Must come before the member leaves the store: its fieldset is the starting point for finding
    // a neighbour, and the button that was pressed vanishes with it.
    if (fields) focusNeighbourOf(fields, form.current!)
    store.setState({ members: members.filter((member) => member.id !== id) })
  }

  async function submit(event: FormEvent) {
    event.preventDefault()
    // The button stays focusable while it is disabled, so the handler checks again. `busy` stops a
    // second request beside the first; `isUnsure` stops a possible duplicate of a mission that may
    // exist already, until closing the form lowers it.
    if (busy || isUnsure) return
    // What can be told from the draft alone is refused before anything is sent, and the fields
    // never become read-only for it.
    const refusal = objectionTo(draft)
    if (refusal) return show(refusal)
    setBusy(true)
    setProblem(null)
    // `isHere` goes along as a function, so it can be asked at the moment it matters and not just
    // at the start.
    const needs = { api, workspace, person, can, choices, findObjection, isWanted: isHere }
    const result = await queueMission(draft, needs)
    setBusy(false)
    // Nothing is reported and the draft stays as it was.
    if (result.kind === 'left') return
    // The team and the draft are settled even if the person has gone elsewhere; only the report
    // needs them here. `draft` is still the one that was submitted, so clearDraft takes out just
    // those words, and what was written during the wait stays.
    if (result.kind === 'made') {
      if (isHere()) props.onCreated(result.run, result.warnings)
      // `text` is the team as it was submitted; null stands for no team to begin with next time.
      team.save(team.isReused ? text : null)
      // The form goes with it, unless somebody has written on.
      return clearDraft(store, draft)
    }
    const { stale, saved, uncertain, mismatchedRunId, message } = result.refusal
    // Must stand before the check below: the doubt belongs to the draft, which outlives this page,
    // and without it a person who comes back could queue the same mission twice.
    if (uncertain) store.setState({ isUnsure: true })
    if (!isHere()) return
    // 'unavailable' has no "kind:" in front, so it never counts as loading; choiceName finds
    // nothing for it, and the member shows that it has to be chosen again.
    for (const id of stale ?? []) changeMember(store, id, { choice: 'unavailable' })
    if (stale) void readModels()
    // The refusal can bring a newer list of saved entries, which replaces the one read when the
    // form opened.
    if (saved) setSaved(saved)
    if (mismatchedRunId) props.onPinMismatch(mismatchedRunId, message)
    if (uncertain) props.onRefresh()
    show(result.refusal)
  }

  // Names no member, so no paths are opened or marked and the focus stays where it is.
  const refuseTeam = () => setProblem({ message: translate('fleet.pool.save_failed') })
  // The message of a refusal goes with this component, but `isUnsure` is part of the draft, so its
  // warning is still there when the form is drawn anew after a reload.
  const told = problem?.message ?? (isUnsure ? translate('fleet.mission.create_unconfirmed') : null)
  const foot = (
    <>
      {told && <p role="alert">{told}</p>}
      <Button variant="ghost" disabled={busy} focusableWhenDisabled onClick={onClose}>
        {translate('action.close')}
      </Button>
      <Button
        type="submit"
        variant="primary"
        loading={busy}
        disabled={isUnsure || members.some(({ choice }) => isPending(choice, choices))}
        focusableWhenDisabled
        data-fleet-queue=""
      >
        {translate('fleet.mission.queue')}
      </Button>
    </>
  )
  return (
    <form
      ref={form}
      aria-label={translate('fleet.mission.new')}
      noValidate
      data-fleet-creation=""
      className={styles.form}
      onSubmit={(event) => void submit(event)}
    >
      <BoardPage foot={foot}>
        <header className={styles.head}>
          <h2>{translate('fleet.mission.new')}</h2>
          <Button variant="ghost" data-size="compact" disabled={busy} onClick={() => openCustomize('ossels')}>
            {translate('fleet.mission.saved')}
          </Button>
        </header>
        <TextField
          ref={nameField}
          label={translate('fleet.mission.name')}
          required
          readOnly={busy}
          dir="auto"
          value={name}
          onValueChange={(name) => store.setState({ name })}
        />
        <TextArea
          label={translate('work.objective')}
          required
          readOnly={busy}
          dir="auto"
          rows={2}
          value={goal}
          onValueChange={(goal) => store.setState({ goal })}
        />
        <LeaderRow
          {...{ workspace, leaders: props.leaders }}
          value={draft.coordinator}
          disabled={busy}
          onChange={(coordinator) => store.setState({ coordinator })}
        />
        {members.map((member, at) => (
          <MemberFields
            key={member.id}
            member={member}
            number={at + 1}
            choices={choices}
            providerPins={can.providerPins}
            disabled={busy}
            isMeant={problem?.paths === member.id}
            onChange={(more) => changeMember(store, member.id, more)}
            onRemove={members.length > 1 ? () => remove(member.id) : undefined}
          />
        ))}
        <Button
          variant="ghost"
          className={styles.add}
          icon={<PlusIcon size={16} />}
          disabled={busy || members.length >= mostMembers}
          focusableWhenDisabled
          onClick={add}
        >
          {translate('fleet.mission.add')}
        </Button>
        <div className={styles.reuse}>
          <Checkbox
            label={translate('fleet.mission.reuse_team')}
            checked={team.isReused}
            disabled={busy}
            onCheckedChange={(isReused) => team.reuse(isReused) || refuseTeam()}
          />
          <Button
            variant="ghost"
            data-size="compact"
            data-fleet-save-team=""
            disabled={busy || !isSavable || text === team.kept}
            focusableWhenDisabled
            onClick={() => (team.save(text) ? setProblem(null) : refuseTeam())}
          >
            {translate(text !== null && text === team.kept ? 'editor.saved' : 'fleet.mission.save_team')}
          </Button>
        </div>
      </BoardPage>
    </form>
  )
}

/** Whether the next mission begins with the same people. */
function useTeam(key: ReturnType<typeof teamKey>) {
  // `kept` is the stored text and `isReused` the tick. They can differ: a box that has just been
  // ticked has nothing stored yet.
  const [kept, setKept] = useState(() => readPref(key))
  const [isReused, setReused] = useState(kept !== null)
  function save(text: string | null) {
    const isKept = saveTeam(key, text)
    // Reads back what is stored instead of believing `text`. After a failed save the button
    // therefore still offers to save, and the tick stays as it was.
    setKept(readPref(key))
    if (isKept) setReused(text !== null)
    return isKept
  }
  return {
    ...{ kept, isReused, save },
    /** Only what is kept can be forgotten; it is kept with the next mission, or when the person says so. */
    reuse(next: boolean) {
      // Unticking stores at once and can fail, which the caller reports; ticking only sets the
      // flag, so it has nothing to fail at.
      if (!next) return save(null)
      setReused(true)
      return true
    },
  }
}

/** Closes the form from anywhere in the window, unless the key belongs to somebody else. */
function useEscape(form: { current: HTMLFormElement | null }, busy: boolean, close: () => void) {
  // Holds the newest values for a listener that is added once. Were they dependencies of the
  // listener's effect, it would be taken off and added again whenever the caller passes a new
  // `close`.
  const now = useRef({ busy, close })
  useEffect(() => {
    now.current = { busy, close }
  })
  useEffect(() => {
    function hear(event: KeyboardEvent) {
      // Leaves the key alone when another listener has handled it, when it ends the composing of a
      // character, or when an overlay is open.
      if (event.key !== 'Escape' || event.defaultPrevented || isComposing(event) || isOverlayOpen()) return
      const focused = document.activeElement
      // In a text field outside the form Escape belongs to that field; with the focus in the
      // form's own fields, or in nothing editable, it closes the form.
      if (isEditableTarget(focused) && !form.current?.contains(focused)) return
      // The key is used up even while a mission is being queued, so nothing further along reacts
      // to it, although the form stays open.
      event.preventDefault()
      event.stopPropagation()
      if (!now.current.busy) now.current.close()
    }
    addEventListener('keydown', hear)
    return () => removeEventListener('keydown', hear)
  }, [form])
}
