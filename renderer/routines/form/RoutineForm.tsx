/** One routine: what it should do, and beside it when, where and with what. */
import { type FormEvent, type KeyboardEvent, type ReactNode, use, useEffect, useId, useRef, useState } from 'react'
import { type Automation, longestInstructions, longestRoutineName } from '#core/engine/automations.ts'
import { catalogScope, useModelCatalog } from '#renderer/composer/models/catalogStore.ts'
import { useIsHere } from '#renderer/foundation/page/useIsHere.ts'
import { createAutomation, getAutomation, updateAutomation } from '#renderer/foundation/schedule/client.ts'
import { planToRrule } from '#renderer/foundation/schedule/schedules.ts'
import { useRoutinesSnapshot } from '#renderer/foundation/schedule/snapshot.ts'
import { isMac } from '#renderer/foundation/state/shared/platform.ts'
import { AppContext, useApp, useHost } from '#renderer/foundation/state/contexts.ts'
import { useThreadSummaries } from '#renderer/foundation/state/summaries/summaries.ts'
import { translate } from '#renderer/foundation/texts/texts.ts'
import { translateLive, useLocale } from '#renderer/foundation/texts/useLocale.tsx'
import { Button } from '#renderer/kit/button/Buttons.tsx'
import { TextArea } from '#renderer/kit/field/TextArea.tsx'
import { ShieldCheckIcon } from '#renderer/kit/icons/icons.ts'
import { useToastManager } from '#renderer/kit/toast/toastManager.ts'
import { RowsComing } from '#renderer/routines/page/Section.tsx'
import { Sheet } from '#renderer/routines/page/Sheet.tsx'
import { useSameRequest } from '#renderer/foundation/state/useSameRequest.ts'
import { endTypingAhead } from '#renderer/shell/keyboard/typingAhead.ts'
import { setRoutinesAsk, useRoutinesOverlay } from '#renderer/shell/stores/routines.ts'
import { atHome, eachTime, initialDestination, modelByKey, pickRoutineModel } from './choices.ts'
import styles from './form.module.css'
import { ModelBlock } from './ModelBlock.tsx'
import { ScheduleBlock } from './ScheduleBlock.tsx'
import { useRoutineDraft } from './useRoutineDraft.ts'

/**
 * Takes the form away but leaves the draft alone. Whoever wants the words gone as well has to call
 * the draft's `forget` first, as `cancel` and a successful `save` do.
 */
const close = () => setRoutinesAsk(null)

/** `editing`: the id of one that exists. */
export function RoutineForm({ editing }: { editing: string | null }): ReactNode {
  useLocale()
  const api = useHost(({ api }) => api)
  // Undefined for a new routine, and for one the list doesn't hold. Its value on the first render
  // is what `saved` starts with; later ones are not looked at.
  const listed = useRoutinesSnapshot(({ snapshot }) => snapshot.routines.find(({ id }) => id === editing))
  // As it was when the person began: a list that is read meanwhile changes nothing below their hands.
  const [saved, setSaved] = useState<Automation | 'failed' | null>(listed ?? null)
  // Fetches the routine when the list didn't have it. 'failed' isn't null, so a failed read ends
  // here and isn't tried again by this effect.
  useEffect(() => {
    if (editing === null || saved !== null) return
    // Set by the cleanup, so that an answer which comes after the form has gone, or after the
    // effect has started anew, is dropped.
    let isOver = false
    void getAutomation(api, editing).then((routine) => {
      // No routine has to become 'failed': null here means that it is still being read, and the
      // placeholder rows would stay for good.
      if (!isOver) setSaved(routine ?? 'failed')
    })
    return () => {
      isOver = true
    }
  }, [api, editing, saved])

  // `Fields` is mounted once the routine is in hand, since it reads `saved` into its own state on
  // its first render: the revision and the first destination would not follow a routine that came
  // later.
  if (editing === null) return <Fields saved={null} />
  if (saved !== null && saved !== 'failed') return <Fields saved={saved} />
  return (
    <Sheet
      head={
        <>
          <h1>{translate('routines.edit_title')}</h1>
          <span className="space" />
          <Button variant="ghost" onClick={close}>
            {translate('action.cancel')}
          </Button>
        </>
      }
    >
      {saved === null ? (
        <RowsComing rows={3} label={translate('ui.loading')} />
      ) : (
        <p role="alert" className={styles.problem}>
          {translate('common.load_failed')}
        </p>
      )}
    </Sheet>
  )
}

const Required = ({ of }: { of: 'name' | 'prompt' }) => (
  <span className={styles.required} data-routine-required={of}>
    {translate('routines.form.required')}
  </span>
)

/** Where it can report. */
function usePlaces() {
  const { rows: summaries } = useThreadSummaries(
    useHost(({ api }) => api),
    false,
  )
  // One object for both uses: `initialDestination` reads it once for a new routine, and the
  // schedule block lists its choices from it. `folder` also becomes the working folder of a
  // routine that is created.
  return {
    summaries,
    folder: useHost(({ state }) => state.workspace),
    homeId: useApp(({ homeId }) => homeId),
    homeFits: useApp(({ homeFits }) => homeFits),
    conversations: useApp(({ conversations }) => conversations),
  }
}

/**
 * Text and choices live in the draft, not in this component's state, so they outlast it. What is
 * sent is worked out anew on each render from the draft, the saved routine and the catalog; `save`
 * then settles the destination, sends, and either clears the draft or shows why it couldn't.
 */
function Fields({ saved }: { saved: Automation | null }) {
  // Taken whole because `save` and the first destination need the state of the moment through
  // `getState`, not a value that renders follow.
  const app = use(AppContext)!
  const api = useHost(({ api }) => api)
  const scope = useHost(({ state }) => catalogScope(state))
  const isReady = useHost(({ state }) => state.engine.state === 'ready')
  const toasts = useToastManager()
  const isHere = useIsHere()
  const { catalog } = useModelCatalog(api, isReady, false, scope)
  const places = usePlaces()
  // Kept from the first render on. Worked out each time, the destination of a form nobody has
  // touched would move whenever another conversation became the active one.
  const [first] = useState(() => initialDestination(places, app.getState().activeId))
  const draft = useRoutineDraft(saved, first)
  const request = useSameRequest(draft.field)
  // The revision an update is based on. It moves on after a failed save, when the routine is read
  // again; for a new routine the 0 is not sent.
  const [revision, setRevision] = useState(saved?.revision ?? 0)
  const [busy, setBusy] = useState(false)
  const [problem, setProblem] = useState<string | null>(null)
  const titleId = useId()
  const nameField = useRef<HTMLInputElement>(null)
  const instructions = useRef<HTMLTextAreaElement>(null)
  const ruleField = useRef<HTMLInputElement>(null)
  const ask = useRoutinesOverlay(({ ask }) => ask)
  // biome-ignore lint/correctness/useExhaustiveDependencies: whoever asks for the form once more types into it again
  useEffect(() => {
    // Runs when the form appears and again on each new ask, also when the form is already open.
    // The field takes the focus without scrolling the page to it.
    nameField.current?.focus({ preventScroll: true })
    endTypingAhead()
  }, [ask])

  const { choices } = draft
  // Checked and sent without the blanks around them, while the fields go on showing what was
  // typed. A name of three spaces therefore counts as missing.
  const [name, prompt] = [draft.name.text.trim(), draft.prompt.text.trim()]
  // The draft keeps both the hand-written rule and the plan; `isCustom` decides which of them
  // counts. Clearing the hand-written one makes the form incomplete.
  const rule = choices.isCustom ? choices.rule.trim() : planToRrule(choices.plan)
  const isComplete = name !== '' && prompt !== '' && rule !== ''
  // A picked key that the catalog no longer has gives null, and so falls back to the routine's own
  // model or the default, just as if nothing had been picked.
  const model = modelByKey(catalog, choices.model) ?? pickRoutineModel(catalog, saved)

  /** Null when there is none to be had. */
  async function destinationThread(): Promise<{ thread: string | null } | null> {
    // Two kinds of null: `{ thread: null }` is a good answer, a new conversation for each run,
    // while a bare null tells `save` to stop.
    if (choices.destination === eachTime) return { thread: null }
    if (choices.destination !== atHome) return { thread: choices.destination }
    // The home conversation is asked for at saving, not at choosing, so merely looking through the
    // menu doesn't bring one about.
    const thread = await app.getState().ensureHome()
    return thread === null ? null : { thread }
  }

  // Gives null when it worked and otherwise the reason, which may be empty; `save` puts a general
  // text in place of an empty one.
  async function send(thread: string | null): Promise<string | null> {
    const chosen = { model: model?.model, model_provider: model?.provider, model_provider_id: model?.route }
    if (!saved) {
      // Whatever isn't known is left out rather than sent as null: no model, no conversation and
      // no folder mean that those fields are missing from the body.
      const body = {
        ...{ name, prompt, rrule: rule, ...(model && chosen) },
        ...(thread !== null && { destination_thread_id: thread }),
        ...(places.folder !== null && { cwds: [places.folder] }),
      }
      return createAutomation(api, body, request.prepare(body, () => ({})).key)
    }
    // A routine without a model of its own shows the default in the form, but saving a new name
    // must not pin it to that default. The model goes along if the person picked one or the
    // routine had one already.
    const hasOwnModel = choices.model !== null || Boolean(saved.model)
    // Unlike at creation, a null thread is sent here. Left out, a change from one conversation to
    // a new one for each run would not be in the request.
    const body = { name, prompt, rrule: rule, destination_thread_id: thread, ...(hasOwnModel && chosen) }
    // The revision stands beside the body, so after a failed save has fetched a newer revision,
    // what is prepared differs even if no word of the form does.
    const { key } = request.prepare([revision, body], () => ({}))
    return updateAutomation(api, { id: saved.id, revision }, body, key)
  }

  async function save() {
    // The key chord calls this directly and passes by the button, so the guard against a second
    // save has to be here.
    if (busy) return
    // By key one can ask for it before all is there.
    if (!isComplete) return (!name ? nameField : !prompt ? instructions : ruleField).current?.focus()
    setBusy(true)
    setProblem(null)
    // When the home conversation can't be had, this is null, `ended` becomes '', and the person
    // reads the general text. Nothing has been sent then.
    const destination = await destinationThread()
    const ended = destination ? await send(destination.thread) : ''
    if (ended === null) {
      // Has to happen before the form closes or is opened again, or the saved words would come
      // back as an unsaved draft. Busy stays set, so the form can't send twice on its way out.
      draft.forget()
      request.finish()
      if (isHere()) close()
      const done = saved
        ? { title: translateLive('routines.saved', { name }) }
        : { title: translateLive('routines.started', { name }), description: translateLive('routines.started_detail') }
      return void toasts.add(done)
    }
    const reason = ended || translate('actions.not_done')
    // Whoever has left the form meanwhile finds their words in it again.
    if (!isHere()) return void toasts.add({ title: reason })
    // Somebody else may have changed it: whoever saves once more has been told so.
    const now = saved && (await getAutomation(api, saved.id))
    // If the routine can't be read, the old revision stays. Busy ends after this, so no save can
    // go out with the old revision while the new one is being fetched.
    if (now) setRevision(now.revision)
    setBusy(false)
    setProblem(reason)
  }

  // Hears keys from all fields of the form. In the instructions a plain Enter is a new line, so
  // saving takes Cmd on a Mac and Ctrl elsewhere. The default is stopped so that the browser
  // doesn't submit the form on top of it.
  function hearKey(event: KeyboardEvent) {
    if (event.key !== 'Enter' || !(isMac ? event.metaKey : event.ctrlKey)) return
    event.preventDefault()
    void save()
  }

  // Without stopping the default, the browser would send the form itself and load the page anew. A
  // disabled submit button also keeps a plain Enter in the name from getting here, so an
  // incomplete form reaches `save` by the key chord.
  function submit(event: FormEvent) {
    event.preventDefault()
    void save()
  }

  // The one way out that throws the words away. They are cleared before closing, as the next form
  // for the same routine and folder reads the same draft.
  function cancel() {
    draft.forget()
    request.finish()
    close()
  }

  const head = (
    <>
      <input
        ref={nameField}
        className={styles.name}
        value={draft.name.text}
        onChange={({ target }) => draft.name.write(target.value)}
        readOnly={busy}
        maxLength={longestRoutineName}
        placeholder={translate('routines.untitled')}
        aria-label={translate('routines.field.name')}
        aria-required
        dir="auto"
        data-routine-name=""
      />
      {!name && <Required of="name" />}
    </>
  )
  // A new routine has none of these rights. For a saved one, a single switch that is on is enough
  // to take the line away, since it would no longer be true.
  const hasNoRights = !saved || !(saved.allow_shell || saved.trust_mode || saved.auto_approve)
  return (
    <form className={styles.form} onSubmit={submit} onKeyDown={hearKey} data-routine-form="">
      <Sheet head={head}>
        <div className={styles.apart}>
          <section className={styles.wish} aria-labelledby={titleId}>
            <header>
              <h2 id={titleId}>{translate('routines.form.instructions')}</h2>
              {!prompt && <Required of="prompt" />}
            </header>
            <TextArea
              ref={instructions}
              label={translate('routines.form.instructions')}
              labelHidden
              placeholder={translate('routines.form.instructions_placeholder')}
              rows={11}
              maxRows={24}
              maxLength={longestInstructions}
              aria-required
              readOnly={busy}
              dir="auto"
              value={draft.prompt.text}
              onValueChange={draft.prompt.write}
              data-routine-prompt=""
            />
            {problem && (
              <p role="alert" className={styles.problem} data-routine-problem="">
                {problem}
              </p>
            )}
            {hasNoRights && (
              <p className={styles.rights} data-routine-permissions="">
                <ShieldCheckIcon size={14} />
                {translate('routines.permissions_line')}
              </p>
            )}
          </section>
          <div className={styles.aside}>
            <ScheduleBlock draft={draft} places={places} canWriteRule={saved !== null} ruleField={ruleField} />
            <ModelBlock catalog={catalog} model={model} onPick={(key) => draft.choose({ model: key })} />
          </div>
        </div>
      </Sheet>
      {/* Seen at the end of the head, and reached after the last field. */}
      <span className={styles.ways}>
        <Button variant="ghost" data-routine-cancel="" onClick={cancel}>
          {translate('action.cancel')}
        </Button>
        <Button type="submit" variant="primary" loading={busy} disabled={!isComplete} data-routine-save="">
          {translate(saved ? 'routines.form.save' : 'routines.form.create')}
        </Button>
      </span>
    </form>
  )
}
