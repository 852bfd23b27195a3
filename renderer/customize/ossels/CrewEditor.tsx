/** Makes a specialist, or changes one. Escape keeps what is begun, and “Cancel” lets go of it once the person has said so. */
import { type FormEvent, Fragment, type ReactNode, useContext, useId, useRef, useState } from 'react'
import type { VuzezIdentity } from '#renderer/foundation/notices/crewTypes.ts'
import { HostContext } from '#renderer/foundation/state/contexts.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { translateLive } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { ModalDialog } from '#renderer/kit/dialog/TitledDialog.tsx'
import { Notice } from '#renderer/kit/layout/pieces/Notice.tsx'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { clampPosture, toPermissionPosture } from '#renderer/vuzez/crew/postures.ts'
import { wordsOf } from '#renderer/vuzez/crew/registry.ts'
import { bringOver, type CrewOutcome, saveSpecialist, withAccountSelf } from '#renderer/vuzez/crew/sync.ts'
import { HowItWorks } from './HowItWorks.tsx'
import styles from './editor.module.css'
import { useSpecialistForm } from './useSpecialistForm.ts'
import { WhoItIs } from './WhoItIs.tsx'

interface CrewEditorProps {
  /** One without a name is new. */
  identity: VuzezIdentity
  /** It was removed, and only what somebody has written about it is left. */
  isRemoved: boolean
  onClose(): void
}

/**
 * The keys are the outcomes with which a save can fail, so `save` can store an outcome as the
 * problem without translating it.
 */
const problems = {
  conflict: 'crew.edit_conflict',
  removed: 'crew.edit_removed',
  failed: 'crew.save_failed',
} as const

/** `waiting`: it is saved on this computer, and the Engine doesn't know it yet. */
type Stage = 'writing' | 'asking' | 'saving' | 'waiting' | 'retrying'

export function CrewEditor({ identity: known, isRemoved, onClose }: CrewEditorProps): ReactNode {
  /** What stood there when the person began. Until then it follows what others make of it. */
  const [begun, setBegun] = useState<VuzezIdentity | null>(null)
  // Fixed by the first change. `save` hands it over as the state that the edit began from, beside
  // the new words, so it must not move along with what others save meanwhile.
  const identity = begun ?? known
  // Goes by the name it came with, not by the one in the form: typing a name doesn't turn a new
  // specialist into an existing one.
  const isNew = identity.name === ''
  const host = useContext(HostContext)!
  const toasts = useToastManager()
  const { isReady, form, isChanged, others, change: write, finish } = useSpecialistForm(identity, isNew)
  const [stage, setStage] = useState<Stage>('writing')
  const [found, setProblem] = useState<keyof typeof problems | null>(null)
  // What the last save ran into goes before the removal that the page knows of.
  const problem = found ?? (isRemoved ? 'removed' : null)
  /** Who it becomes if it was removed meanwhile. */
  const [anew] = useState(() => crypto.randomUUID())
  const name = useRef<HTMLInputElement>(null)
  /** Who it is from now on. The form forgets its words as soon as they are safe. */
  const saved = useRef({ id: '', name: '' })
  const id = useId()
  const isBusy = stage === 'saving' || stage === 'retrying'
  const isSaved = stage === 'waiting' || stage === 'retrying'
  const isGone = problem === 'removed'
  // Someone removed is made again like a new one, so the button, the message and the way of saving
  // are those of a first save.
  const isFirst = isNew || isGone

  function change(next: Partial<VuzezIdentity>) {
    setBegun(identity)
    write(next)
  }

  // While the Engine doesn't know it yet, the dialog stays open with its other content. The name
  // comes from `saved`, because the form may have forgotten it by now.
  function done(outcome: CrewOutcome) {
    if (outcome === 'waiting') return setStage('waiting')
    const title = translateLive(isFirst ? 'crew.created' : 'crew.saved', { name: saved.current.name })
    toasts.add({ title })
    onClose()
  }

  async function save() {
    setStage('saving')
    setProblem(null)
    const view = host.getState()
    const child = toPermissionPosture(form.childPosture)
    const posture = toPermissionPosture(form.permissionPosture)
    // The child posture is held to the specialist's own one, but just where both are set;
    // otherwise it is saved as it stands in the form.
    const one = { ...form, childPosture: posture && child ? clampPosture(posture, child) : child }
    // Three ways to save. A new one goes as it is, with null for what was there before. A removed
    // one gives its words to the fresh id `anew`, which stays the same for each further try in
    // this dialog. An existing one is saved together with `identity`.
    const outcome = isFirst
      ? await saveSpecialist(view, await withAccountSelf(view, isGone ? { ...wordsOf(one), id: anew } : one), null)
      : await saveSpecialist(view, one, identity)
    // The form is still whole here, as `finish` hasn't run, so the person can go on writing.
    if (outcome !== 'done' && outcome !== 'waiting') {
      setStage('writing')
      return setProblem(outcome)
    }
    // Has to come before `finish`, which clears the form, and before `done`, which reads the name
    // from here. A later `retry` needs the id as well.
    saved.current = { id: isGone ? anew : form.id, name: form.name.trim() }
    finish()
    done(outcome)
  }

  // Doesn't save again, but brings over what is already stored under the saved id. If the Engine
  // still doesn't know it, `done` goes back to the waiting buttons. A failure closes the dialog,
  // since the form has let go of its words and there is nothing to return to.
  async function retry() {
    setStage('retrying')
    const outcome = await bringOver(host.getState(), saved.current.id)
    if (outcome !== 'failed') return done(outcome)
    toasts.add({ title: translateLive('crew.save_failed') })
    onClose()
  }

  function submit(event: FormEvent) {
    event.preventDefault()
    // The stage is checked here as well as at the button, so a submit while the question stands or
    // a save runs does nothing.
    if (stage === 'writing' && canSave) void save()
  }

  // `finish` is what drops the draft. Closing with `onClose` alone, as Escape does, keeps it.
  function giveUp() {
    finish()
    onClose()
  }

  // A name of spaces doesn't count. An existing specialist needs a change, while a removed one can
  // be saved again as it is. After a conflict this stays false until the editor is opened anew,
  // because nothing but a save clears the problem.
  const canSave = form.name.trim() !== '' && (isFirst || isChanged) && problem !== 'conflict'
  function goOn() {
    setStage('writing')
    // The form has stayed in place under the question, so the field is there to take the focus.
    name.current?.focus()
  }

  // Each with a key: the press that ends one row of buttons must not count for the next.
  const actions = {
    writing: (
      <Fragment key="writing">
        <Button disabled={isBusy} onClick={() => (isChanged ? setStage('asking') : giveUp())}>
          {translate('action.cancel')}
        </Button>
        <Button variant="primary" type="submit" form={id} loading={isBusy} disabled={!canSave}>
          {translate(isFirst ? 'crew.create' : 'your_vuzez.name.save')}
        </Button>
      </Fragment>
    ),
    asking: (
      <Fragment key="asking">
        <p role="alert" className={styles.question}>
          {translate('crew.unsaved')}
        </p>
        <Button autoFocus onClick={goOn}>
          {translate('customize.profile.keep_editing')}
        </Button>
        <Button variant="danger" onClick={giveUp}>
          {translate('customize.profile.discard')}
        </Button>
      </Fragment>
    ),
    waiting: (
      <Fragment key="waiting">
        <Button autoFocus disabled={isBusy} onClick={onClose}>
          {translate('action.close')}
        </Button>
        <Button variant="primary" loading={isBusy} onClick={() => void retry()}>
          {translate('vuzez.play.retry')}
        </Button>
      </Fragment>
    ),
  }

  // Must stay below the hooks: React needs them to run in the same order at each render, ready or
  // not.
  if (!isReady) return null
  return (
    <ModalDialog
      open
      wide={isSaved ? undefined : 'columns'}
      onOpenChange={(open) => {
        // A running save can't be closed away, as its outcome still has to be shown.
        if (!open && !isBusy) onClose()
      }}
      initialFocus={name}
      title={translate(isNew ? 'customize.ossels.new' : 'crew.edit')}
      closeLabel={translate('action.close')}
      actions={isSaved ? actions.waiting : stage === 'asking' ? actions.asking : actions.writing}
    >
      {isSaved ? (
        <Notice tone="warning">{translate('crew.engine_unconfirmed')}</Notice>
      ) : (
        <form id={id} className={styles.form} aria-busy={isBusy || undefined} inert={isBusy} onSubmit={submit}>
          <WhoItIs form={form} onColor={(color) => change({ color })} />
          <HowItWorks {...{ form, isNew, change, others }} nameRef={name}>
            {problem && <Notice tone="error">{translate(problems[problem])}</Notice>}
          </HowItWorks>
        </form>
      )}
    </ModalDialog>
  )
}
