/** A field at work: it validates, shows what is wrong, and keeps label, control and messages together. */
import {
  afterFormReset,
  bindFormDisabled,
  focusFirstInvalid,
  invalidFocusTaken,
  isDisabledState,
} from '#renderer/kit/collection/forms.ts'
import { isNativeLabelable } from '#renderer/kit/collection/labels.ts'
import { listen } from '#renderer/kit/core/page/dom.ts'
import type { Cleanup, PrimitiveContext } from '#renderer/kit/core/types.ts'
import { batchStoreWrite } from '#renderer/kit/popup/storeBindings.ts'
import { activateControl, findControl, isPlainButton } from './controls.ts'
import { createErrorAnnouncer } from './errorAnnouncer.ts'
import { bindPlainControl } from './plainControl.ts'
import { type FieldOptions, type FieldState, isErrorPresent, isInvalid, isShown } from './state.ts'
import { isRequired, sameValidity, type ValidatableControl, validatableControls, validityOf } from './validity.ts'

/**
 * Each name is also the key in the state under which the ids of those parts stand.
 */
export type PartList = 'labels' | 'descriptions' | 'errors'

export function createFieldApi(ctx: PrimitiveContext<FieldOptions, FieldState>) {
  const { id, store } = ctx
  const announcer = createErrorAnnouncer()
  let root: HTMLElement | null = null

  const disabled = () => isDisabledState(store.get())
  const boundControl = () => ctx.element('control')
  // A control bound as a part wins over one found by searching the root. With neither it is null.
  const control = () => boundControl() ?? (root && findControl(root)) ?? null

  // Validation ---------------------------------------------------------------------------------------------------------

  let controls: readonly ValidatableControl[] = []
  let scheduled = false

  // Keeps the list of controls it looked at, which formOf and the observer of children use later.
  // An equal validity is left out of the patch, so the old object stays in the store.
  function validate() {
    if (!root) return
    controls = validatableControls(root)
    const validity = validityOf(controls)
    const isSame = sameValidity(validity, store.get().validity)
    store.set({ required: controls.some(isRequired), ...(!isSame && { validity }) })
  }

  // Calls made before the microtask runs share one validation. The flag drops first, so a call
  // that comes during validate can plan the next.
  function scheduleValidation() {
    if (scheduled) return
    scheduled = true
    queueMicrotask(() => {
      scheduled = false
      validate()
    })
  }

  // A control can belong to a form it doesn't stand in, by its form attribute, so its own answer
  // goes before the nearest ancestor.
  const formOf = (field: HTMLElement) => controls[0]?.form ?? field.closest('form')

  /** Parts that aren't drawn yet count: they will be. */
  const showsErrorItself = () =>
    [...ctx.parts()].some(
      ({ slot, el, props }) => slot === 'error' && (!el || el.isConnected) && isErrorPresent(store.get(), props.match),
    )

  // The order matters. The quiet window opens before revealed is set, so an error drawn by that
  // write counts as known and isn't spoken. Validation runs at once and not in a microtask,
  // because showsErrorItself reads the store right after. Preventing the event keeps the browser's
  // own message away, either because the field shows an error itself or because the focus is
  // already taken.
  function hearInvalid(event: Event) {
    const target = event.target as HTMLElement
    if (!root || target.closest('[data-slot="field"]') !== root) return
    announcer.openQuietWindow()
    store.set({ revealed: true })
    validate()
    const form = formOf(root)
    if (showsErrorItself()) {
      event.preventDefault()
      focusFirstInvalid(target, form)
    } else if (invalidFocusTaken(target, form)) event.preventDefault()
  }

  // The root -----------------------------------------------------------------------------------------------------------

  function bindRoot(el: HTMLElement): Cleanup {
    root = el
    const { ownerDocument: page } = el
    scheduleValidation()
    batchStoreWrite(store, (patch) => (patch.bound = true))

    const hearChange = ({ target }: Event) => {
      if (el.contains(target as Node)) scheduleValidation()
    }
    // The form usually lies around the root, so reset is heard on the document and compared with
    // this field's form.
    const hearReset = (event: Event) => {
      if (event.target !== formOf(el)) return
      afterFormReset(event, () => {
        store.set({ revealed: false })
        validate()
      })
    }
    let { external } = store.get()
    // Only a step between undefined and a defined value hides what was revealed; a change from one
    // defined value to another does not.
    const followExternal = () => {
      const before = external
      external = store.get().external
      if ((before === undefined) === (external === undefined)) return
      store.set({ revealed: false })
      scheduleValidation()
    }
    // Compares element by element, since an error drawn inside the root is a change of children
    // too and needs no new validation.
    const ofControls = new MutationObserver(() => {
      const now = validatableControls(el)
      if (now.length !== controls.length || now.some((each, at) => each !== controls[at])) scheduleValidation()
    })
    const ofRules = new MutationObserver(scheduleValidation)
    ofControls.observe(el, { subtree: true, childList: true })
    ofRules.observe(el, { subtree: true, attributeFilter: ['required', 'aria-required', 'disabled', 'pattern'] })

    const stops = [
      announcer.openQuietWindow(),
      bindFormDisabled(el, store),
      listen(el, 'focusin', () => store.set({ focused: true })),
      listen(el, 'focusout', ({ relatedTarget }) => {
        // Focus that moves between two elements inside keeps the field focused; a null target
        // counts as leaving.
        if (!el.contains(relatedTarget as Node | null)) store.set({ focused: false })
      }),
      listen(page, 'input', hearChange),
      listen(page, 'change', hearChange),
      listen(page, 'reset', hearReset),
      listen(el, 'invalid', hearInvalid, true),
      store.subscribe(followExternal),
      bindPlainControl(el, { id, store, isTaken: () => Boolean(boundControl()), adopt }),
      () => ofControls.disconnect(),
      () => ofRules.disconnect(),
    ]
    return () => {
      for (const stop of stops) stop()
      // A newer root, bound before this cleanup ran, has to stay.
      if (root === el) root = null
    }
  }

  // The parts ----------------------------------------------------------------------------------------------------------

  /** The last to come stands last. Its id may change later. */
  function register(list: PartList, el: HTMLElement): Cleanup {
    let registered = ''
    // Takes out the old id and puts the new one last: in a list of one and two, renaming one to
    // mine gives two, mine. Looking in the patch before the store lets several parts in one batch
    // add up. An empty id only removes, which the cleanup relies on.
    const write = (partId: string) => {
      const before = registered
      registered = partId
      batchStoreWrite(store, (patch) => {
        const ids: readonly string[] = patch[list] ?? store.get()[list]
        patch[list] = [...ids.filter((each) => each !== before && each !== partId), ...(partId ? [partId] : [])]
      })
    }
    write(el.id)
    const observer = new MutationObserver(() => el.id !== registered && write(el.id))
    observer.observe(el, { attributeFilter: ['id'] })
    return () => {
      observer.disconnect()
      write('')
    }
  }

  function adopt(el: HTMLElement) {
    batchStoreWrite(store, (patch) => {
      if (!el.isConnected) return
      // A plain button is named by its content as well as by the label. It is therefore stored as
      // not labelable, the label gets no for, and a press on the label comes through activate.
      const namedByContent = isPlainButton(el)
      patch.controlId = el.id || null
      patch.namedByContent = namedByContent
      patch.labelable = isNativeLabelable(el) && !namedByContent
    })
  }

  return {
    id,
    shown: () => isShown(store.get()),
    disabled,
    invalid: () => isInvalid(store.get()),
    control,

    /** What a press on the label does when the browser doesn't do it. */
    activate(event?: Event) {
      const target = control()
      if (!target || disabled()) return
      event?.preventDefault()
      activateControl(target)
    },

    internal: {
      bindRoot,
      register,
      adopt,
      bindErrorAnnouncer: announcer.bind,
    },
  }
}
