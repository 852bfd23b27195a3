/** Gives a component the behaviour of a popup: see the head of `types.ts`. */
import { createControlledSetter } from '#renderer/kit/core/state/change.ts'
import { deriveStateFromOptions } from '#renderer/kit/core/state/derivations.ts'
import type { Loose, PopupBehavior, PrimitiveContext } from '#renderer/kit/core/types.ts'
import { parseModalMode } from '#renderer/kit/overlay/behaviors.ts'
import { PopupController } from '#renderer/kit/overlay/popupController.ts'
import { PopupLifecycle } from './lifecycle.ts'
import { resolveModalSetting } from './popupState.ts'
import type { PopupApi, PopupOptions, PopupPreset, PopupRules, PopupState, PopupWiring } from './types.ts'

interface PopupSetup {
  preset: PopupPreset
  /**
   * Called once, when the controller and the lifecycle exist but dismissal, presentation, press,
   * group, hover, focus and trigger name don't yet: a rule has to read those from the wiring at
   * the time it runs.
   */
  rules?(wiring: PopupWiring): PopupRules
  /** In place of the preset's. */
  role?: string
  /**
   * Spread first into the controller's options, so whatever `wirePopup` names there itself, such
   * as `contains` or `modal`, wins over the same key here.
   */
  behavior?: Partial<PopupBehavior>
  /** The slots that the component has for its content and its triggers. */
  slot?: string
  trigger?: string
}

type Writable<Type> = { -readonly [Key in keyof Type]: Type[Key] }

export function wirePopup<O extends PopupOptions, S extends PopupState>(
  context: PrimitiveContext<O, S>,
  {
    preset,
    rules: rulesOf,
    role = preset.role,
    behavior,
    slot = 'content',
    trigger: triggerSlot = 'trigger',
  }: PopupSetup,
): PopupApi {
  const ctx = context as object as PrimitiveContext<PopupOptions, PopupState>
  const { store, options } = ctx
  const set = createControlledSetter<PopupState>(ctx)
  // One object, filled step by step. The callbacks below look up its fields when they are called,
  // which lets the controller and the lifecycle be made before the parts they ask.
  const wiring = { ...ctx, preset, role, rules: {}, triggerSlot } as object as Writable<PopupWiring>
  const rules = () => wiring.rules

  // Parts --------------------------------------------------------------------------------------------------------------

  const mounted = (of: string) => [...ctx.parts()].filter((part) => part.slot === of && part.el?.isConnected)
  const triggerOf = (key: string | null) => (key === null ? null : ctx.element(triggerSlot, key))

  /** As it was when the popup opened: a trigger that has gone since doesn't hand its focus to just any other. */
  let absent: string | null = null
  let hadFew = true

  // The controller takes this function itself, so it must be assigned before that is made. A
  // `trigger` rule decides alone, even with null; otherwise it is the trigger named in the state,
  // or what the slot gives without a key.
  wiring.triggerElement = () =>
    rules().trigger ? rules().trigger!() : (triggerOf(store.get().trigger) ?? ctx.element(triggerSlot))
  wiring.triggerDisabled = (key) => !!ctx.props(triggerSlot, key)?.disabled
  wiring.contentProps = (key) =>
    (key !== undefined && ctx.props(slot, key)) || (mounted(slot)[0]?.props ?? ctx.props(slot) ?? {})

  // With triggers a, b and c, a popup opened from b whose element has gone gives null here, so a
  // doesn't get the focus. If b was the only one, what the slot now gives gets it. A key that had
  // no element even at opening is treated as in `triggerElement`.
  function returnTrigger() {
    const { trigger } = store.get()
    if (rules().trigger || trigger === null || trigger === absent) return wiring.triggerElement()
    return triggerOf(trigger) ?? (hadFew ? ctx.element(triggerSlot) : null)
  }

  function noteTriggers() {
    const { trigger } = store.get()
    absent = triggerOf(trigger) ? null : trigger
    hadFew = mounted(triggerSlot).length <= 1
  }

  // Opening and closing ------------------------------------------------------------------------------------------------

  const popup = PopupController({
    ...behavior,
    preset: preset.behavior,
    position: preset.placement?.position,
    owner: { component: ctx.label, id: ctx.id },
    store,
    trigger: wiring.triggerElement,
    returnTrigger,
    // Null or undefined from the rule means no opinion, and the default is asked; false is an
    // answer.
    contains: (node, event) =>
      rules().contains?.(node, event) ??
      (!!wiring.triggerElement()?.contains(node) || !!wiring.press?.contains(node, event)),
    close: (reason, request) =>
      rules().dismiss ? rules().dismiss!(reason, request) : void wiring.control.hide({ ...request, reason }),
    modal: () => rules().modal?.() ?? parseModalMode(store.get().modal),
    parent: () => rules().parent?.(),
    persistent: () => rules().persistent?.() ?? [],
    finalFocus: () => wiring.contentProps().finalFocus,
    onEscape: (event) =>
      rules().onEscape
        ? rules().onEscape!(event)
        : void wiring.control.hide({ reason: 'escape-key', event, focus: true }),
    onShow: (layer) => rules().onShow?.(layer),
    // The triggers are noted at opening, as they may be gone by the time of closing. The group
    // hears of an opening before the presentation does, so `instant` of the warm group already
    // speaks of this one.
    onOpenChange(open, result) {
      if (open) noteTriggers()
      rules().onOpenChange?.(open, result)
      wiring.group?.change(open)
      if (open) wiring.presentation?.open()
      else {
        wiring.hover?.clear()
        wiring.focus?.clear()
      }
    },
    onOpenChangeComplete(open, result) {
      rules().onOpenChangeComplete?.(open, result)
      options().onOpenChangeComplete?.(open)
    },
  })
  wiring.popup = popup

  const { control, api } = PopupLifecycle({
    store,
    popup,
    onDestroy: ctx.onDestroy,
    payload: preset.payload?.(store, (payload, details) => void set('payload', payload, { ...details })),
    allows: (reason, event) => wiring.dismissal?.allows(reason, event) ?? true,
    returnFocus: () => rules().returnFocus ?? true,
    setOpen: (open, details) => set('open', open, { ...details, ...rules().details?.() }),
    // Another open tooltip is told to close before this one commits. An `open` rule that deals
    // with the request itself has to return something other than null or undefined, or `commit`
    // runs as well; the same goes for `close`.
    opens(request, commit) {
      wiring.hover?.clear()
      wiring.group?.opening(request.event)
      return rules().open?.(request, commit) ?? commit()
    },
    // Without a rule, only a request that names another trigger than the state does takes the
    // popup over; with the same one or none, it stays as it is.
    reopens(request, details) {
      wiring.hover?.clear()
      if (rules().reopen) rules().reopen!(request)
      else if (request.trigger !== undefined && request.trigger !== store.get().trigger) {
        control.takeOver({ ...request, ...details })
      }
    },
    closes: (request, commit) => rules().close?.(request, commit) ?? commit(),
  })
  wiring.control = control

  // Behaviour ----------------------------------------------------------------------------------------------------------

  wiring.rules = rulesOf?.(wiring) ?? {}
  // It gets the rules themselves, not a function, so they have to be there by now. Likewise the
  // group is made before hover, which is handed it.
  wiring.dismissal = preset.dismissal?.(options, wiring.rules)
  wiring.presentation = preset.presentation?.(wiring)
  wiring.press = preset.press?.(wiring)
  wiring.group = preset.group?.(wiring)
  wiring.hover = preset.hover?.(wiring, wiring.group)
  wiring.focus = preset.focus?.(wiring)
  wiring.triggerName = preset.triggerName?.(wiring)
  preset.resetStyles?.prepare(ctx.label, slot)
  preset.placement?.prepare()

  // Undefined means that the preset has no say, and `modal` in the store is left alone.
  const modalOf = ({ modal }: PopupOptions) =>
    preset.modal === undefined ? undefined : resolveModalSetting(store.get().presentation, modal, preset.modal)
  function followModal() {
    const modal = modalOf(options())
    if (modal !== undefined) store.set({ modal })
  }
  followModal()
  deriveStateFromOptions<PopupOptions, PopupState>(ctx, ['modal'], (_, __, given) => {
    const modal = modalOf(given)
    return modal === undefined ? undefined : { modal }
  })
  store.subscribe((_, __, changed) => {
    if (changed.includes('presentation')) followModal()
    if (changed.includes('modal')) popup.updateModal()
  })

  return {
    ...api,
    getPayload: () => store.get().payload,
    focus: () => wiring.triggerElement()?.focus(),
    internal: wiring as Loose,
  }
}
